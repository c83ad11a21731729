/*
 * Offers a fixed list of plugin releases to one computer, made from plugin folders that the
 * options can read. Each release is put into the form of a store answer and passed through the
 * store's own parser, and both the list items and the detail are built from that parsed result.
 * Installed plugins are matched by folder to tell whether a release is new, current or an update.
 * The ids of withdrawn releases are kept in the store, and a release listed there is neither
 * offered nor found.
 */
import { digestOf } from 'tamber-shared/digest'
import type { MarketItem, PluginManagementDetail } from 'tamber-shared/plugin-records/management'
import { PLUGIN_API_SCHEMA_VERSION, parseGetPluginResponse } from 'tamber-shared/plugin-store/store-answers'
import type { OpenRecord } from 'tamber-shared/records'
import type { Desktop } from '../../desktop.ts'
import { unknownId } from '../../refusal.ts'
import { utf8Text } from '../../utf8-text.ts'

/** Something that can be had: the folder of a plugin, or a newer version of one. */
export interface Release {
  /**
   * Also serves as the plugin id in the shop, so find and the installed lookup both compare
   * against it.
   */
  folder: string
  /** What the newer version changes in the manifest. */
  changes?: OpenRecord
  /** It goes from the shop once somebody has read about it. */
  isWithdrawnWhenRead?: boolean
}
/**
 * At most one release per folder can be reached by id, since find takes the first that matches.
 */
const RELEASES: readonly Release[] = [
  { folder: 'notes' },
  { folder: 'soil', isWithdrawnWhenRead: true },
  {
    folder: 'meter',
    changes: {
      version: '2.0.0',
      mcpApps: {
        ui: {
          resources: [{ uri: 'ui://meter/flow', file: 'apps/flow.html', permissions: { microphone: {} } }],
          tools: { set_flow: { resourceUri: 'ui://meter/flow', visibility: ['model', 'app'] } },
        },
      },
    },
  },
]
const WITHDRAWN = 'withdrawn plugins'
const PUBLISHED = '2026-05-01T08:00:00.000Z'
/**
 * Gives "meter-2.0.0" for a release with a changed version and "notes-first" for one without
 * changes. Withdrawals are stored under these ids, so changing the form would bring withdrawn
 * releases back.
 */
const idOf = ({ folder, changes }: Release) => `${folder}-${String(changes?.version ?? 'first')}`

/** What the shop offers to one computer, and whether that has it already. */
export function createShop({ store, options, plugins }: Pick<Desktop, 'store' | 'options' | 'plugins'>) {
  const withdrawn = () => store.value<string[]>(WITHDRAWN, [])
  const isThere = (release: Release) =>
    options.plugins?.names().includes(release.folder) === true && !withdrawn().includes(idOf(release))

  /** What the store says about a release, read as a computer reads it. */
  function inStore(release: Release) {
    const { folder, changes } = release
    const bytes = options.plugins?.read(folder, 'manifest.json') ?? new Uint8Array()
    // The merge is shallow: a key in changes, such as mcpApps, replaces the manifest's whole value
    // for it.
    const manifest = { ...JSON.parse(utf8Text(bytes)), ...changes }
    const { id: wispId, name, version, description = null, author = null } = manifest
    // Taken after the merge, so a release with changes has a digest of its own.
    const sha256 = digestOf(JSON.stringify(manifest))
    const currentRelease = {
      id: idOf(release),
      version,
      sha256,
      sizeBytes: bytes.length,
      publishedAt: PUBLISHED,
      manifest,
    }
    const plugin = {
      ...{ id: folder, wispId, name, description, author, scope: 'public', organizationId: null },
      ...{ defaultInstall: false, currentRelease },
    }
    return parseGetPluginResponse({ schemaVersion: PLUGIN_API_SCHEMA_VERSION, plugin }).plugin
  }
  const manifestOf = (release: Release) =>
    inStore(release).currentRelease.manifest as PluginManagementDetail['manifest']

  function itemOf(release: Release): MarketItem {
    const { id: pluginId, wispId, name, description, author, scope, defaultInstall, currentRelease } = inStore(release)
    const { id: releaseId, version, publishedAt } = currentRelease
    const installed = plugins.installed().find(({ folder }) => folder === release.folder)
    // Versions are compared for equality, not for order: any installed version other than the
    // offered one counts as having an update available.
    const isCurrent = installed && plugins.manifestOf(installed.instanceKey).version === version
    return {
      ...{ pluginId, wispId, releaseId, name, version, description, author, scope, defaultInstall, publishedAt },
      installState: !installed ? 'not-installed' : isCurrent ? 'installed' : 'update-available',
      ...{ enabled: installed?.enabled ?? null, sourceType: 'server', sourceMarketName: null, icon: null },
      ...{ organizationId: null, ...(installed && !isCurrent && { updateRequiresConsent: true }) },
    }
  }

  return {
    items: (): MarketItem[] => RELEASES.filter(isThere).map(itemOf),
    find(pluginId: string): Release {
      // A withdrawn release and one whose folder is gone are refused just like an id that never
      // existed.
      const release = RELEASES.find((candidate) => candidate.folder === pluginId && isThere(candidate))
      if (!release) throw unknownId('plugin in the shop')
      return release
    },
    manifestOf,
    releaseIdOf: idOf,
    detail(pluginId: string): PluginManagementDetail {
      // Goes through this, so detail has to be called on the shop object and not as a detached
      // function.
      const release = this.find(pluginId)
      // Built before the withdrawal is stored, so a failure here leaves the release on offer. Once
      // soil has been read, "soil-first" is kept and the next find of it throws.
      const detail = { ...itemOf(release), manifest: manifestOf(release) }
      if (release.isWithdrawnWhenRead) store.setValue(WITHDRAWN, [...withdrawn(), idOf(release)])
      return detail
    },
  }
}
export type Shop = ReturnType<typeof createShop>
