import { asRecord, readTrimmed } from '@/lib/read-record'

const LONGEST_NAME = 50

interface NamedProvider {
  id: string
  name?: string
  openAiAccount?: unknown
  subscriptionAccount?: unknown
}

/** Whose account a provider works on, as far as its computer says. */
export const providerAccountIdentity = (provider: Omit<NamedProvider, 'id'>): string | null =>
  readTrimmed(asRecord(provider.openAiAccount)?.identity) ??
  readTrimmed(asRecord(provider.subscriptionAccount)?.identity)

/** A provider and whose account it is, unless its name says that already, be it cut short. */
export function mobileProviderAccountTitle(provider: NamedProvider, identity?: string | null): string {
  const name = provider.name || provider.id
  const account = identity ?? providerAccountIdentity(provider)
  if (!account || account === name) return name
  const unnumbered = name.replace(/ \(\d+\)$/, '')
  if (unnumbered.endsWith(` · ${account}`)) return name
  const [brand = ''] = unnumbered.split(' · ', 1)
  const isCut = unnumbered.length === LONGEST_NAME && unnumbered.includes(' · ')
  if (isCut && `${brand} · ${account}`.slice(0, LONGEST_NAME) === unnumbered) return name
  return `${name} · ${account}`
}
