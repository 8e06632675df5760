/**
 * The look that the app's floating pages share. They take light or dark from the root's `data-theme`, or else from the
 * system. What is in `main` comes and goes softly; the ground stays, since not every desktop lets the eye through a window.
 */
export const floatingLook = `
      :root {
        --ground: light-dark(#ffffff, #1d1d1f); --edge: light-dark(#0000001f, #ffffff24);
        --ink: light-dark(#1d1d1f, #f5f5f7); --quiet: light-dark(#6c6c73, #a1a1a8);
        --soft: light-dark(#0000000d, #ffffff17); --softer: light-dark(#0000001a, #ffffff26);
        --waits: light-dark(#d97706, #f5a623);
        color-scheme: light dark; background: transparent;
      }
      :root[data-theme=light] { color-scheme: light; }
      :root[data-theme=dark] { color-scheme: dark; }
      * { box-sizing: border-box; margin: 0; }
      [hidden] { display: none !important; }
      body { overflow: hidden; font: 13px/18px system-ui, sans-serif; color: var(--ink); cursor: default; user-select: none; }
      main { overflow: hidden; border: 1px solid var(--edge); background: var(--ground); }
      main > * { opacity: 0; transition: opacity 160ms; }
      main.shown > * { opacity: 1; }
      @media (prefers-reduced-motion: reduce) { main > * { transition: none; } }
      button { border: 0; background: none; color: inherit; font: inherit; }
      button:focus-visible { outline: 2px solid #7da2f0; outline-offset: -2px; }
    `
