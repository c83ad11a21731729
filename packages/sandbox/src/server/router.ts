import type { IncomingMessage } from 'node:http'
import { invalidParams, Refusal } from './reply.ts'

const JSON_BODY_LIMIT = 4 * 1024 * 1024

/** One request on its way to its handler. */
export interface RequestContext {
  readonly method: string
  readonly url: URL
  /** Address under which the caller reached us, without a trailing "/": `localhost` and `127.0.0.1` both work. */
  readonly origin: string
  readonly params: Record<string, string>
  readonly headers: IncomingMessage['headers']
  /** The parsed JSON or form body; an empty record when there is none. */
  readonly body: Record<string, unknown>
  /** The bare request, for handlers that read the body themselves (routes marked `raw`). */
  readonly incoming: IncomingMessage
}

/** Returns the JSON answer (status 200) or a `Reply`; throws a `Refusal`. */
export type Handler = (request: RequestContext) => unknown
/** Key: method, blank, path; `:name` takes one segment, a last `*name` the rest of the path. */
export type Routes = Record<string, Handler>

interface Route {
  method: string
  pattern: RegExp
  names: string[]
  handler: Handler
  raw: boolean
}

export class Router {
  private readonly routes: Route[] = []

  add(routes: Routes, options: { raw?: boolean } = {}): void {
    for (const [key, handler] of Object.entries(routes)) {
      const [method = '', path = ''] = key.split(' ')
      const names: string[] = []
      const pattern = path.replace(/[.+?^${}()|[\]\\]/g, '\\$&').replace(/([:*])(\w+)/g, (_, kind, name) => {
        names.push(name)
        return kind === ':' ? '([^/]+)' : '(.+)'
      })
      this.routes.push({ method, pattern: new RegExp(`^${pattern}$`), names, handler, raw: options.raw === true })
    }
  }

  find(method: string, path: string): { handler: Handler; params: Record<string, string>; raw: boolean } | null {
    for (const route of this.routes) {
      const match = route.method === method ? route.pattern.exec(path) : null
      if (!match) continue
      const values = match.slice(1).map(decodeSegment)
      return { ...route, params: Object.fromEntries(route.names.map((name, at) => [name, values[at] ?? ''])) }
    }
    return null
  }
}

function decodeSegment(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    throw invalidParams('Malformed path')
  }
}

export async function readBody(incoming: IncomingMessage, limit = JSON_BODY_LIMIT): Promise<Buffer> {
  const parts: Buffer[] = []
  let size = 0
  for await (const part of incoming) {
    size += part.length
    if (size > limit) throw new Refusal(413, 'PAYLOAD_TOO_LARGE', 'The request is too large')
    parts.push(part)
  }
  return Buffer.concat(parts)
}

export async function readFields(incoming: IncomingMessage): Promise<Record<string, unknown>> {
  const text = (await readBody(incoming)).toString('utf8')
  if (!text) return {}
  if (incoming.headers['content-type']?.startsWith('application/x-www-form-urlencoded'))
    return Object.fromEntries(new URLSearchParams(text))
  try {
    const value: unknown = JSON.parse(text)
    if (typeof value === 'object' && value !== null && !Array.isArray(value)) return value as Record<string, unknown>
  } catch {
    // Falls through to the refusal.
  }
  throw invalidParams('The body must be a JSON object')
}

/** A text field of a body, trimmed; refused when it is missing, blank or longer than `limit`. */
export function textField(body: Record<string, unknown>, name: string, limit = 2_048): string {
  const value = body[name]
  const text = typeof value === 'string' ? value.trim() : ''
  if (!text || text.length > limit) throw invalidParams(`"${name}" must be a text of 1 to ${limit} characters`)
  return text
}

export function optionalText(body: Record<string, unknown>, name: string, limit = 2_048): string | undefined {
  return body[name] === undefined || body[name] === null || body[name] === '' ? undefined : textField(body, name, limit)
}
