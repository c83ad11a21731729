/*
 * Builds the page that an invitation link opens, and the content security policy to serve with it.
 * The script reads the token from the fragment and makes the page's link open the app; the policy
 * allows scripts by the hash of that one.
 */
import { createHash } from 'node:crypto'

/** The invitation stands behind the "#", which no server ever sees: only the page can hand it to the app. */
const SCRIPT = `
const [token, app = 'app=zephyn'] = location.hash.slice(1).split('?')
const link = document.querySelector('a')
const scheme = /^app=(zephyn|zirarivo|rorazazev)$/.exec(app)?.[1] ?? 'zephyn'
link.href = scheme + '://shared-task/join?' + new URLSearchParams({ invitation: token, server: location.origin })
`
export const INVITATION_PAGE = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>Shared task</title>
<style>
  body { font: 17px/1.5 system-ui; margin: 20vh auto; max-width: 20em; padding: 1em; text-align: center }
  :root { color-scheme: light dark }
</style>
<h1>You are invited to a task</h1>
<p><a>Open it in the app</a>, or copy this page’s address and paste it there.</p>
<script>${SCRIPT}</script>
`
/**
 * The browser hashes the text between the script tags, line breaks included, so both must come
 * from SCRIPT.
 */
const digest = createHash('sha256').update(SCRIPT).digest('base64')
export const INVITATION_PAGE_POLICY = `default-src 'none'; style-src 'unsafe-inline'; script-src 'sha256-${digest}'`
