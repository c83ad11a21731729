/*
 * Plays the part of an outside service's sign-in page for plugins. Beginning a sign-in creates a
 * code and remembers a callback under it; the user types the code on the page, and posting it runs
 * the callback. The pending codes live in memory only, so a restart forgets them.
 */
import { randomInt } from 'node:crypto'
import { escapeHtml, html } from '../server/reply.ts'
import { type Routes, textField } from '../server/router.ts'
import { PAGE_STYLE } from './page-style.ts'

/**
 * 28 characters, without vowels, Y, 0 or 1. Two halves of four and a hyphen make a code such as
 * BCDF-2345.
 */
const LETTERS = 'BCDFGHJKLMNPQRSTVWXZ23456789'
const half = () => Array.from({ length: 4 }, () => LETTERS[randomInt(LETTERS.length)]).join('')

/** A service of somebody else's, at which the user allows a plugin to work with their account. */
export interface PluginSignIns {
  routes: Routes
  /** `onAllowed` is called once, when the user has agreed on the page. */
  begin: (service: string, onAllowed: () => void) => { url: string; userCode: string }
}

/** `origin` is known once the server runs. */
export function createPluginSignIns(origin: () => string): PluginSignIns {
  const waiting = new Map<string, { service: string; onAllowed: () => void }>()
  // The title is escaped here but the body goes in as it is, so callers must pass ready markup.
  // The policy allows just the inline style and posting the form back to this server.
  const page = (title: string, body: string) =>
    html(
      `<!doctype html><html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>${escapeHtml(title)}</title><style>${PAGE_STYLE}</style><h1>${escapeHtml(title)}</h1>${body}</html>`,
      200,
      "default-src 'none'; style-src 'unsafe-inline'; form-action 'self'",
    )
  return {
    begin(service, onAllowed) {
      const userCode = `${half()}-${half()}`
      waiting.set(userCode, { service, onAllowed })
      // The origin is asked for only now, not when the object is created, because it isn't known
      // before the server runs.
      return { url: `${origin()}/plugin-sign-in?service=${encodeURIComponent(service)}`, userCode }
    },
    routes: {
      'GET /plugin-sign-in': ({ url }) =>
        page(
          `Sign in to ${url.searchParams.get('service') ?? 'the service'}`,
          `<p>Type the code that your phone shows.</p><form method="post" action="/plugin-sign-in">
<input name="code" aria-label="Code" autocomplete="off" autocapitalize="characters" required>
<button>Allow</button></form>`,
        ),
      'POST /plugin-sign-in': ({ body }) => {
        // Codes are stored in capitals, so 'bcdf-2345' matches as well; the hyphen has to be
        // typed.
        const code = textField(body, 'code', 16).toUpperCase()
        const found = waiting.get(code)
        // Removed before the callback runs, so posting the same code again finds nothing and can't
        // call it twice.
        waiting.delete(code)
        found?.onAllowed()
        return found
          ? page('You are signed in', '<p>Go back to the app.</p>')
          : page('This code is not known', '<p><a href="/plugin-sign-in">Type it again</a></p>')
      },
    },
  }
}
