/*
 * Builds the HTML of a page in which the text runs of a mail are edited, along with the script
 * that talks to the app through `window.hostPage`. Typing notes the run under the caret and starts
 * one timer; when it fires, or when the app sends `flush`, the gathered runs go out in one
 * `mail-text` message and the map is emptied. A flush answers with the id it was given, even when
 * nothing has changed.
 */
import { MAIL_RUN, safeMailDocument } from './mail-source'

/**
 * A run keeps its space as written, so a line end in its text shows as a line. An empty run would
 * have no size; the minimum width and height leave a place for the caret.
 */
const STYLE = `:root{color-scheme:light}html{overflow:hidden}
body{margin:4px;background:white;color:#111;font:16px/1.6 Arial,Helvetica,sans-serif;overflow-wrap:anywhere}
img{max-width:100%;height:auto}table{max-width:100%}
[${MAIL_RUN}]{white-space:pre-wrap;outline:none}[${MAIL_RUN}]:empty{display:inline-block;min-width:1ch;min-height:1em}`

/** Keys are gathered: the app reads the whole mail for every report. */
const SCRIPT = `
const RUN='[${MAIL_RUN}]',changed=new Map(),host=window.hostPage
let timer=0
const post=(message)=>host.post(JSON.stringify(message))
const runOf=(node)=>(node&&(node.nodeType===1?node:node.parentElement)||document.body).closest(RUN)
const note=(node)=>{const run=runOf(node);if(run)changed.set(run.getAttribute('${MAIL_RUN}'),run.innerText)}
const report=(asked)=>{clearTimeout(timer);timer=0;const edits=Object.fromEntries(changed);changed.clear();post({type:'mail-text',edits,asked})}
const measure=()=>{
  const {body,documentElement:root}=document;if(!root.clientWidth)return
  body.style.zoom='';const wide=Math.max(root.scrollWidth,body.scrollWidth)
  if(wide>root.clientWidth+1)body.style.zoom=root.clientWidth/wide
  post({type:'mail-size',height:Math.ceil(body.getBoundingClientRect().bottom+8)})
}
addEventListener('input',()=>{note(getSelection().anchorNode);timer=timer||setTimeout(report,400);requestAnimationFrame(measure)})
addEventListener('click',(event)=>{if(event.target.closest('a'))event.preventDefault()})
addEventListener('drop',(event)=>event.preventDefault())
addEventListener('resize',measure)
host.onmessage=(text)=>{
  const message=JSON.parse(text)
  if(message.type==='editable')for(const run of document.querySelectorAll(RUN)){run.contentEditable=message.on?'plaintext-only':'false';run.spellcheck=true}
  if(message.type==='flush'){const selected=getSelection().anchorNode;if(selected&&timer)note(selected);report(message.id)}
}
addEventListener('load',()=>{measure();post({type:'mail-ready'})})`

/** The mail as people see it, with its text open to their keys. Only the app's own program, named by `nonce`, runs. */
export function mailEditorPage(source: string, nonce: string): string {
  // Starts from nothing allowed and then opens what the page needs: the one script, pictures held
  // in the page itself, and inline styles. The nonce here must equal the one on the script tag, or
  // the browser refuses to run it.
  const policy = `default-src 'none'; script-src 'nonce-${nonce}'; img-src data:; style-src 'unsafe-inline'; form-action 'none'; base-uri 'none'`
  // The braces around the script make it a block, which keeps its `const` and `let` names out of
  // the page's global scope.
  return `<!doctype html><meta http-equiv="Content-Security-Policy" content="${policy}">
<meta name="viewport" content="width=device-width,initial-scale=1,maximum-scale=1"><style>${STYLE}</style>
<script nonce="${nonce}">{${SCRIPT}}</script>${safeMailDocument(source)}`
}
