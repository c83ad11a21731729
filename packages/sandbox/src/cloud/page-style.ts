/** The plain look of the sandbox's own pages. */
export const PAGE_STYLE = `
  :root { color-scheme: light dark; font: 16px/1.5 system-ui, sans-serif }
  body { margin: 0 auto; padding: 24px 16px; max-width: 400px }
  h1 { font-size: 20px; margin: 0 0 4px }
  p { margin: 0 0 16px; opacity: .7 }
  button { display: block; width: 100%; margin: 8px 0; padding: 12px 16px; min-height: 48px; text-align: start;
    font: inherit; color: inherit; background: transparent; border: 1px solid color-mix(in srgb, currentColor 25%, transparent);
    border-radius: 12px; cursor: pointer }
  button:hover, button:focus-visible { border-color: currentColor }
  button small { display: block; opacity: .7 }
  button.plain { border-color: transparent; text-align: center }
  input { width: 100%; box-sizing: border-box; padding: 12px; font: inherit; border-radius: 12px; border: 1px solid gray }
`
