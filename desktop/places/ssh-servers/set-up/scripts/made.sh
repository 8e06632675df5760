# What an install makes in its folder. The person may have named one that holds files of their own.
made='app node npm-cache current previous port'
made_data='data logs'

# The install writes its id before it makes any of them, and the id stays until the data has gone. Without one, whatever
# has such a name is the person's.
has_install() { [ -e "$root/install-id" ]; }
