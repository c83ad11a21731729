/*
 * Turns a plugin manifest into the list of permissions that a person is shown, and each permission
 * into a plain title. permissionsOf picks entries by what the manifest holds, and titleOf looks up
 * the wording by label key, so an entry of a new sort needs its key in TITLES to read well.
 */
import { getPluginToolUi } from 'tamber-shared/plugin-manifest/tool-ui'
import type { PluginPermission } from 'tamber-shared/plugin-records/management'
import { asRecord, readFitting, readText } from 'tamber-shared/read-record'

/** In the computer's own language, for phones that only show what they are told. */
const TITLES: Record<string, string> = {
  tool: 'Tasks may use its tools',
  node: 'Runs a program of its own on the computer',
  network: 'Reaches {{hosts}}',
  panel: 'Shows pages of its own on your phone',
  toolUi: 'Shows pages of its own in tasks',
  microphone: 'Uses the microphone',
  camera: 'Uses the camera',
}
/**
 * The label key doubles as the key, so entries that share the kind panel, such as toolUi and
 * microphone, still differ.
 */
const permission = (kind: string, labelKey: string, labelArgs?: Record<string, string>): PluginPermission => ({
  ...{ key: labelKey, kind, labelKey },
  ...(labelArgs && { labelArgs }),
})

/** What a plugin may do, as its manifest asks for it. */
export function permissionsOf(manifest: object, hasPages: boolean): PluginPermission[] {
  const { tools, node, network } = { ...asRecord(manifest) }
  const hosts = readFitting(asRecord(network)?.hosts, (host) => readText(host))
  const ui = getPluginToolUi(manifest)
  // A permission that several resources ask for is listed once, because the set drops repeats.
  const ofPages = new Set(ui?.resources.flatMap(({ permissions }) => Object.keys(permissions ?? {})))
  return [
    ...(Array.isArray(tools) && tools.length > 0 ? [permission('tool', 'tool')] : []),
    ...(node ? [permission('node', 'node')] : []),
    ...(hosts.length > 0 ? [permission('network', 'network', { hosts: hosts.join(', ') })] : []),
    ...(hasPages ? [permission('panel', 'panel')] : []),
    ...(ui ? [permission('panel', 'toolUi')] : []),
    ...[...ofPages].map((name) => permission('panel', name)),
  ]
}

/**
 * A label key that TITLES lacks is shown as it stands.
 */
export const titleOf = ({ labelKey, labelArgs }: PluginPermission): string =>
  (TITLES[labelKey] ?? labelKey).replace('{{hosts}}', labelArgs?.hosts ?? '')
