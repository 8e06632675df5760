/** The page of a fresh server: what a person sees first, and what the desktop offers it. */
export const PAGE = /* html */ `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>Marlzelk</title>
<meta name="color-scheme" content="light dark">
<style>
  :root { --ground: #ecece9; --card: #fff; --ink: #1c1c1a; --soft: #6c6c66; --line: #dcdcd7; --accent: #2f6f5e; }
  @media (prefers-color-scheme: dark) {
    :root { --ground: #111; --card: #1b1b1a; --ink: #eeeeea; --soft: #9a9a92; --line: #2c2c2a; --accent: #74c2ab; }
  }
  * { box-sizing: border-box; }
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: var(--ground); color: var(--ink);
    font: 15px/1.5 system-ui, sans-serif; }
  main { width: min(560px, 100vw - 48px); }
  h1 { margin: 0 0 4px; font-size: 26px; letter-spacing: -0.02em; }
  p { margin: 0 0 24px; color: var(--soft); }
  dl { margin: 0; background: var(--card); border: 1px solid var(--line); border-radius: 14px; overflow: hidden; }
  dl div { display: flex; justify-content: space-between; gap: 24px; padding: 12px 18px; }
  dl div + div { border-top: 1px solid var(--line); }
  dt { color: var(--soft); }
  dd { margin: 0; text-align: right; overflow-wrap: anywhere; }
  .yes { color: var(--accent); font-weight: 600; }
</style>
<div id="root"></div>
<script>
  const rows = []
  const row = (name, value, good) => rows.push({ name, value, good })
  const draw = () => {
    const root = document.getElementById('root')
    const main = document.createElement('main')
    const title = document.createElement('h1')
    title.textContent = 'Your team is at home'
    const text = document.createElement('p')
    text.textContent = 'This computer’s server is running. Here is what the desktop offers this page.'
    const list = document.createElement('dl')
    for (const { name, value, good } of rows) {
      const line = document.createElement('div')
      const dt = document.createElement('dt')
      const dd = document.createElement('dd')
      dt.textContent = name
      dd.textContent = value
      if (good) dd.className = 'yes'
      line.append(dt, dd)
      list.append(line)
    }
    main.append(title, text, list)
    root.replaceChildren(main)
  }
  const show = async () => {
    row('Server', location.host, true)
    const owner = await fetch('/api/auth/stream-ticket', { method: 'POST' })
    row('Signed in as', owner.ok ? 'this computer’s owner' : 'nobody', owner.ok)
    const bridge = globalThis.fwb
    row('Desktop bridge', bridge ? 'connected' : 'not here', Boolean(bridge))
    if (bridge?.getCapabilities) {
      const { host, windowChrome } = await bridge.getCapabilities()
      row('Desktop', [host?.platform, host?.version, windowChrome].filter(Boolean).join(' · '))
    }
  }
  draw()
  show().then(draw, (error) => { row('Trouble', error.message); draw() })
</script>
</html>
`
