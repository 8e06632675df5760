/** Every word that the layer's own boxes show, until the app gives them in the person's language. */
export const englishTexts = {
  cancel: 'Cancel',
  choose: 'Choose',
  save: 'Save',
  name: 'Name',
  path: 'Folder',
  up: 'Enclosing folder',
  newFolder: 'New folder',
  create: 'Create',
  hiddenFiles: 'Show hidden files',
  places: 'Places',
  home: 'Home',
  desktop: 'Desktop',
  documents: 'Documents',
  downloads: 'Downloads',
  computer: 'Computer',
  empty: 'Nothing here yet',
  replace: 'Replace',
  replaceTitle: '“{name}” already exists. Replace it?',
  replaceDetail: 'Its present contents will be lost.',
  noFolder: 'There is no folder “{name}”.',
  unreadable: 'You can’t open “{name}”.',
  unwritable: 'You can’t save in “{name}”. Choose another folder.',
  uncreated: 'The folder “{name}” couldn’t be made here.',
  isFolder: '“{name}” is a folder. Choose another name.',
}

export type DeskTexts = { readonly [Name in keyof typeof englishTexts]: string }
