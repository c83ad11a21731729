import type { PresetRuntime } from '../catalog-record.ts'
import { withoutTrailingSlashes } from '../registry/value-checks.ts'

// A provider's address may be a template: "https://{resource}.example.com/{region}". Whoever types an address that
// fits has thereby named the parts.

export type EndpointBindings = ReadonlyMap<string, string>

const PLACEHOLDER = /\{([A-Za-z0-9_-]+)\}/g

const escaped = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')

/** The values of the template's parts, none for a plain address, null when the address doesn't fit. */
export function providerEndpointBindings(template: string, address: string): EndpointBindings | null {
  const names: string[] = []
  let pattern = ''
  let end = 0
  const text = withoutTrailingSlashes(template.trim())
  for (const match of text.matchAll(PLACEHOLDER)) {
    const name = match[1] as string
    pattern += escaped(text.slice(end, match.index))
    // "{endpoint}" is a whole host; any other part ends where the next one could begin.
    pattern += names.includes(name)
      ? `\\${names.indexOf(name) + 1}`
      : name === 'endpoint'
        ? '([^/?#@]+)'
        : '([^/?#@.:]+)'
    if (!names.includes(name)) names.push(name)
    end = match.index + match[0].length
  }
  const fit = new RegExp(`^${pattern}${escaped(text.slice(end))}$`).exec(withoutTrailingSlashes(address.trim()))
  return fit && new Map(names.map((name, at) => [name, fit[at + 1] as string]))
}

/** The template with its parts filled in; one without a value stays. */
export const bindProviderEndpoint = (template: string, bindings: EndpointBindings) =>
  template.replace(PLACEHOLDER, (placeholder, name: string) => bindings.get(name) ?? placeholder)

/** The runtime for the address that somebody typed; itself when the address doesn't fit. */
export function bindProviderPresetRuntime(runtime: PresetRuntime, address: string): PresetRuntime {
  const bindings = providerEndpointBindings(runtime.baseUrl, address)
  if (!bindings || bindings.size === 0) return runtime
  const bind = (template: string) => bindProviderEndpoint(template, bindings)
  const bindUrls = <T extends { baseUrl: string; modelsUrl?: string }>(item: T): T => ({
    ...item,
    baseUrl: bind(item.baseUrl),
    ...(item.modelsUrl === undefined ? {} : { modelsUrl: bind(item.modelsUrl) }),
  })
  return {
    ...bindUrls(runtime),
    models: runtime.models.map((model) => (model.route ? { ...model, route: bindUrls(model.route) } : model)),
    ...(runtime.modelDiscovery ? { modelDiscovery: runtime.modelDiscovery.map(bindUrls) } : {}),
  }
}
