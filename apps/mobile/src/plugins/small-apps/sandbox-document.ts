/** Within a script: can neither end its element nor break a line of it. */
const scriptText = (value: unknown) =>
  JSON.stringify(value).replace(
    /[<>&\u2028\u2029]/g,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
  )
const attributeText = (text: string) => text.replace(/&/g, '&amp;').replace(/"/g, '&quot;').replace(/</g, '&lt;')

/** The app's page under the policy that its computer gave it. */
export const mcpAppNativeResource = (html: string, csp: string): string =>
  `<!doctype html><meta http-equiv="Content-Security-Policy" content="${attributeText(csp)}">${html}`

/** Only whole web addresses may stand in the policy of the page around an app. */
const isDomain = (domain: string) => /^https?:\/\/(?:\*\.)?[A-Za-z0-9.-]+(?::(?:\d{1,5}|\*))?\/?$/.test(domain)

/**
 * The page around an app's page. It holds the app in a frame without an origin, which can go nowhere, and passes its
 * messages on with a key that only this page knows.
 */
export function mcpAppSandboxDocument(bridgeKey: string, csp: string, frameDomains: readonly string[]): string {
  const frames = frameDomains.filter(isDomain).join(' ') || "'none'"
  const policy = `frame-src ${frames}; form-action 'none'; base-uri 'none'; object-src 'none'`
  const start = mcpAppNativeResource('', csp)
  return `<!doctype html><html><head><meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta http-equiv="Content-Security-Policy" content="${attributeText(policy)}">
<style>html,body{margin:0;width:100%;height:100%;overflow:hidden}iframe{border:0;width:100%;height:100%;display:block}</style></head>
<body><script>{
const key=${scriptText(bridgeKey)},start=${scriptText(start)},host=window.hostPage
const frame=document.createElement('iframe')
frame.setAttribute('sandbox','allow-scripts allow-forms')
frame.setAttribute('allow',"camera 'none'; microphone 'none'; geolocation 'none'; clipboard-write 'none'")
let loaded=false
const send=(message)=>host.post(JSON.stringify({key,message}))
addEventListener('message',({source,origin,data})=>{
  if(!loaded||source!==frame.contentWindow||origin!=='null'||!data||data.jsonrpc!=='2.0')return
  if(typeof data.method==='string'&&data.method.startsWith('ui/notifications/sandbox-'))return
  send(data)
})
host.onmessage=(text)=>{
  const message=JSON.parse(text)
  if(message.method==='ui/notifications/sandbox-resource-ready'){
    if(loaded)return
    frame.srcdoc=start+message.params.html
    loaded=true
    document.body.append(frame)
  }else if(loaded)frame.contentWindow.postMessage(message,'*')
}
send({jsonrpc:'2.0',method:'ui/notifications/sandbox-proxy-ready',params:{}})
}</script></body></html>`
}
