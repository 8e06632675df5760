# What an install makes in its folder. The person may have named one that holds files of their own.
made='app node npm-cache current previous port'
made_data='data logs'

# The install writes its id before anything else, and it goes last. So these names are its own wherever an id lies.
has_install() { [ -e "$root/install-id" ]; }
