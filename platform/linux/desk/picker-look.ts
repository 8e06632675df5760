import { Markup } from './look.ts'

const icon = (drawing: string) =>
  new Markup(
    `<svg width="18" height="18" viewBox="0 0 18 18" fill="none" stroke="currentColor" stroke-width="1.5" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">${drawing}</svg>`,
  )

export const placeIcons = {
  home: icon('<path d="M2.5 8.5L9 3l6.5 5.500M4.5 7.200V15h9V7.200M7.5 15v-4h3v4"/>'),
  desktop: icon('<rect x="2.5" y="3.5" width="13" height="8.5" rx="1.2"/><path d="M6.5 15h5M9 12v3"/>'),
  documents: icon('<path d="M5 2.500h5.500L14 6v9.500H5zM10.5 2.500V6H14M7.5 9h4M7.5 12h4"/>'),
  downloads: icon('<path d="M9 3v8M5.8 8L9 11.2 12.2 8M3.5 14.500h11"/>'),
  drive: icon('<rect x="2.5" y="5" width="13" height="8" rx="1.5"/><path d="M5 10.500h4M12.5 10.500v.01"/>'),
}

export const upIcon = icon('<path d="M9 14.500v-11M4.5 8L9 3.5 13.5 8"/>')

/** Rows are this high, so that a list of any length draws only those in sight. */
export const pickerStyle = `
main { display: grid; grid-template: minmax(0, 1fr) auto / 224px minmax(0, 1fr); width: 100vw; height: 100vh; }
nav { padding: 14px 10px; background: var(--side); border-inline-end: 1px solid var(--line); overflow-y: auto; }
nav button { display: flex; align-items: center; gap: 10px; width: 100%; min-height: 34px; padding: 5px 10px; border: 0; background: none; text-align: start; }
nav svg { color: var(--soft); }
nav span { overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
nav .here { background: var(--chosen); font-weight: 600; }
section { display: flex; flex-direction: column; gap: 12px; min-width: 0; min-height: 0; padding: 16px 18px; }
.message { color: var(--soft); overflow-wrap: anywhere; max-height: 80px; overflow-y: auto; }
input:not([type=checkbox]), select, .field { min-width: 0; height: 34px; padding: 0 10px; border: 1px solid var(--edge); border-radius: 7px; background: var(--field); }
input:focus-visible, select:focus-visible, .field:focus-within { outline: 2px solid var(--ring); outline-offset: -1px; }
.name, .path, form { display: flex; align-items: center; gap: 10px; }
form[hidden] { display: none; }
.name > span:first-child { font-weight: 600; }
.field { flex: 1; display: flex; align-items: center; }
/* Names of files and folders are written rightward wherever they end in Latin letters. */
.field, #path { direction: ltr; }
.field input { flex: 1; height: 100%; padding: 0; border: 0; outline: 0; background: none; }
#ending { min-width: 0; min-height: 0; padding: 0 0 0 2px; border: 0; background: none; color: var(--soft); }
select { max-width: 200px; }
.path input, form input { flex: 1; }
.small { min-width: 0; padding: 6px 12px; }
#up { padding: 6px 8px; }
#list { position: relative; flex: 1; overflow-y: auto; border: 1px solid var(--line); border-radius: 8px; background: var(--field); }
#list:focus-visible { outline-offset: -1px; }
#list.empty::after { content: attr(data-empty); position: absolute; inset: 0; display: grid; place-items: center; color: var(--soft); }
#rows { position: relative; overflow: hidden; }
.row { position: absolute; left: 4px; right: 4px; height: 32px; display: flex; align-items: center; gap: 10px; padding: 0 10px; border-radius: 5px; white-space: pre; }
.row::before { content: ""; flex: none; width: 18px; height: 18px; background: center / contain no-repeat var(--icon); }
.row span { overflow: hidden; text-overflow: ellipsis; unicode-bidi: plaintext; }
.row:hover { background: var(--hover); }
.row[aria-selected=true] { background: var(--chosen); }
.folder { --icon: url("data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 18 18'%3E%3Cpath fill='%234c86e8' d='M1.5 4.500A1.5 1.5 0 0 1 3 3h3.600l1.7 1.800H15A1.5 1.5 0 0 1 16.5 6.300V13.500A1.5 1.5 0 0 1 15 15H3A1.5 1.5 0 0 1 1.5 13.500Z'/%3E%3Cpath fill='%2377a6f3' d='M1.5 7h15v6.500A1.5 1.5 0 0 1 15 15H3A1.5 1.5 0 0 1 1.5 13.500Z'/%3E%3C/svg%3E"); }
.file { --icon: url("data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 18 18'%3E%3Cpath fill='none' stroke='%238b91a0' stroke-width='1.4' stroke-linejoin='round' d='M4.5 2.200h6L13.7 5.400v10.400H4.500zM10.3 2.200v3.400h3.4'/%3E%3C/svg%3E"); }
[data-picks=name] .file { color: var(--soft); }
footer { grid-column: 1 / 3; display: flex; align-items: center; gap: 10px; padding: 12px 18px; border-top: 1px solid var(--line); }
.hidden { display: flex; align-items: center; gap: 8px; color: var(--soft); white-space: nowrap; }
.hidden input { width: 16px; height: 16px; accent-color: var(--accent); }
#note { flex: 1; min-width: 0; color: var(--alarm); text-align: end; overflow-wrap: anywhere; line-height: 1.3; }
/* So it is where everything is drawn large: all but the buttons scrolls. */
@media (max-width: 520px) {
  main { display: block; overflow-y: auto; }
  nav { display: flex; padding: 8px; border: 0; border-bottom: 1px solid var(--line); overflow-x: auto; }
  nav button { flex: none; width: auto; }
  #list { flex: none; height: 138px; }
  .name { flex-wrap: wrap; }
  .name > span:first-child { width: 100%; }
  footer { position: sticky; bottom: 0; flex-wrap: wrap; justify-content: flex-end; padding: 8px 18px; background: var(--back); }
  .hidden { flex: 1; }
  #note:empty { display: none; }
}
`
