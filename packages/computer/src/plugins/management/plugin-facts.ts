/*
 * Builds what a phone is shown of an installed plugin: its row in the list, its detail with
 * blocks, its icon and its readme. The detail starts from the same record as the row and adds the
 * blocks, so both carry the same reference and revision. Everything is read afresh from the
 * manifest, the file paths and the names of kept secrets on each call; nothing is stored here.
 * Pictures travel inside the records as data URLs, so the phone needs no second request for them.
 */
import { encodeBase64 } from 'tamber-shared/base64'
import { asRecord, readFitting, readText } from 'tamber-shared/read-record'
import type { OpenRecord } from 'tamber-shared/records'
import type { RemoteResourceRef } from 'tamber-shared/remote-resource-requests'
import type { Desktop } from '../../desktop.ts'
import { mimeTypeOf } from '../../media-files.ts'
import { normalize } from '../../paths.ts'
import { utf8Text } from '../../utf8-text.ts'
import type { InstalledPlugin } from '../installed-plugins.ts'
import { secretsOf } from '../settings/kept-settings.ts'
import { permissionsOf, titleOf } from './permissions.ts'

/**
 * The order here is the order of the open actions in a plugin's row.
 */
const SURFACES = ['panel', 'mainView', 'settings']
const dataUrl = (bytes: Uint8Array, path: string) => `data:${mimeTypeOf(path)};base64,${encodeBase64(bytes)}`

/**
 * The first path that starts with "icon." wins, whatever its ending; without one the result is
 * undefined.
 */
export function iconOf({ plugins }: Desktop, instanceKey: string): string | undefined {
  const path = plugins.paths(instanceKey).find((name) => name.startsWith('icon.'))
  return path && dataUrl(plugins.file(instanceKey, path), path)
}

/** What a plugin wants to be told before it works, and does not know yet. */
function missingOf(desktop: Desktop, instanceKey: string, manifest: OpenRecord): string[] {
  const secrets = readFitting(asRecord(manifest.network)?.secrets, (secret) => asRecord(secret))
  const known = secretsOf(desktop, instanceKey)
  // Each group is met by any one of its entries. If anyOf names token and password and only
  // password is known, nothing is missing; if neither is known, the group adds a single line, not
  // two.
  return readFitting(asRecord(manifest.setup)?.requires, (group) => asRecord(group)).flatMap((group) => {
    const wanted = readFitting(group.anyOf, (entry) => readText(entry))
    // Drops a leading word and its colon, so "kind:token" is compared as "token" with the known
    // names.
    const names = wanted.map((entry) => entry.replace(/^\w+:/, ''))
    // A group that names nothing asks for nothing.
    if (names.length === 0 || names.some((name) => known.includes(name))) return []
    // The first name stands for the whole group: its label from the manifest's secrets if there is
    // one, else the name itself.
    const label = secrets.find(({ key }) => key === names[0])?.label
    return [readText(label) ?? names[0] ?? '']
  })
}

/** A plugin as the phone's list shows it. */
export function listed(desktop: Desktop, plugin: InstalledPlugin, place: number): OpenRecord {
  const { plugins } = desktop
  const { instanceKey, enabled, unreadAt, addedAt = 1 } = plugin
  const { name, version, author, description } = plugins.manifestOf(instanceKey)
  const action = (id: string, label: string) => ({ id, label, disabled: false })
  const pages = SURFACES.filter((surface) =>
    plugins.paths(instanceKey).some((path) => path.startsWith(`pages/${surface}/`)),
  )
  // The revision joins the values whose change must make the row count as new: version, switch,
  // unread mark, approval and secrets. A further value that alters the row should join that list
  // too. Open actions stay in the row while the plugin is off, but disabled.
  return {
    ref: { collectionId: 'plugins', kind: 'plugin', id: instanceKey },
    revision: JSON.stringify([version, enabled, unreadAt ?? 0, plugin.approval, secretsOf(desktop, instanceKey)]),
    display: {
      ...{ title: name, subtitle: author, preview: description, avatar: { value: iconOf(desktop, instanceKey) } },
      badges: unreadAt ? [{ kind: 'unread' }] : [],
    },
    links: [],
    actions: [
      ...pages.map((surface) => ({ ...action(`open:${surface}`, 'Open'), disabled: !enabled })),
      enabled ? action('disable', 'Switch off') : action('enable', 'Switch on'),
    ],
    pluginOrder: { recentIndex: place, addedAt },
  }
}

/** The same with all that its detail tells. */
export function described(desktop: Desktop, ref: RemoteResourceRef): OpenRecord {
  const { plugins } = desktop
  const plugin = plugins.find(ref.id)
  const { instanceKey, isFused } = plugin
  const manifest = plugins.manifestOf(instanceKey)
  const paths = plugins.paths(instanceKey)
  const missing = missingOf(desktop, instanceKey, manifest)
  const hasPages = paths.some((path) => path.startsWith('pages/'))
  // Being fused hides a crash, because only one issue is told at a time.
  const runtimeIssue = isFused ? 'fused' : plugins.hasCrashed(instanceKey) ? 'crashed' : undefined
  const data = {
    usage: {
      ...{ taskUsable: Array.isArray(manifest.tools) && manifest.tools.length > 0, approvalRequired: false },
      ...{ hasSettings: typeof manifest.settingsHtml === 'string', builtin: false, retired: false },
      setup: { state: missing.length > 0 ? 'required' : 'ready', missing, expired: [] },
      ...(runtimeIssue && { runtimeIssue }),
    },
    tools: manifest.tools ?? [],
    permissions: permissionsOf(manifest, hasPages).map((permission) => ({
      ...{ title: titleOf(permission), description: '', kind: permission.kind, labelKey: permission.labelKey },
    })),
    details: [{ key: 'author', title: 'Made by', value: String(manifest.author ?? '') }],
    readme: paths.includes('README.md'),
  }
  // A missing description or version becomes empty text instead of the word "undefined".
  const block = (id: string, fallbackMarkdown: unknown, more: object = {}) => ({
    ...{ id, primitive: id === 'capabilities' ? 'plugin-capabilities' : 'markdown' },
    ...{ fallbackMarkdown: String(fallbackMarkdown ?? ''), ...more },
  })
  // The place is fixed at 0, since a detail is not read from a position in the list.
  return {
    ...listed(desktop, plugin, 0),
    blocks: [
      block('capabilities', '', { data }),
      block('about', manifest.description),
      block('version', manifest.version),
    ],
  }
}

/**
 * Captures the address alone. A picture with a title after its address does not match, because the
 * closing bracket must follow the address directly.
 */
const PICTURE = /!\[[^\]]*\]\(([^)\s]+)\)/g

/** The readme with the pictures beside it; null for a plugin without one. */
export function readmeOf({ plugins }: Desktop, instanceKey: string): OpenRecord | null {
  const paths = plugins.paths(instanceKey)
  if (!paths.includes('README.md')) return null
  const markdown = utf8Text(plugins.file(instanceKey, 'README.md'))
  const named = [...markdown.matchAll(PICTURE)].map(([, address = '']) => normalize(address))
  // Only files that the plugin itself has are embedded, so addresses elsewhere fall away here. The
  // images are keyed by the normalized path, which may differ from the address as written in the
  // markdown.
  const images = named
    .filter((path) => paths.includes(path))
    .map((path) => [path, dataUrl(plugins.file(instanceKey, path), path)])
  return { path: 'README.md', markdown, images: Object.fromEntries(images) }
}
