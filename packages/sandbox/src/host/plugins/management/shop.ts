/*
 * Offers a fixed set of plugin releases and compares each with what is installed here. A release
 * shows up only if its folder exists among the plugins and it has not been withdrawn; listing,
 * finding and detail all go through that same test. Withdrawn ids are kept in the store, so
 * reading about a release that is `isWithdrawnWhenRead` takes it out of later answers.
 */
import { validateStoredWispManifest } from 'tamber-shared/plugin-manifest/manifest'
import type { MarketItem, PluginManagementDetail } from 'tamber-shared/plugin-records/management'
import type { OpenRecord } from 'tamber-shared/records'
import type { Desktop } from '../../desktop.ts'
import { Refusal, unknownId } from '../../refusal.ts'

/** Something that can be had: the folder of a plugin, or a newer version of one. */
export interface Release {
  folder: string
  /** What the newer version changes in the manifest. */
  changes?: OpenRecord
  /** It goes from the shop once somebody has read about it. */
  isWithdrawnWhenRead?: boolean
}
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
 * Made of folder and changed version: `meter` with its changes gives `meter-2.0.0`, and a release
 * without changes ends in `-first`. Withdrawing by this id leaves other releases of the same
 * folder alone.
 */
const idOf = ({ folder, changes }: Release) => `${folder}-${String(changes?.version ?? 'first')}`

/** What the shop offers to one computer, and whether that has it already. */
export function createShop({ store, options, plugins }: Pick<Desktop, 'store' | 'options' | 'plugins'>) {
  const withdrawn = () => store.value<string[]>(WITHDRAWN, [])
  // Without any plugins in the options the comparison with `true` fails, so nothing is offered.
  const isThere = (release: Release) =>
    options.plugins?.names().includes(release.folder) === true && !withdrawn().includes(idOf(release))

  function manifestOf({ folder, changes }: Release): PluginManagementDetail['manifest'] {
    const bytes = options.plugins?.read(folder, 'manifest.json') ?? new Uint8Array()
    // The changes replace whole top-level keys, so `mcpApps` from a release takes the place of the
    // one in the file and is not merged with it. The result is validated after that, changes
    // included.
    const read = validateStoredWispManifest({ ...JSON.parse(Buffer.from(bytes).toString('utf8')), ...changes })
    if (!read.ok) throw new Refusal('PLUGIN_INVALID', read.reason)
    return read.manifest as PluginManagementDetail['manifest']
  }

  function itemOf(release: Release): MarketItem {
    const { id, name, version, description = null, author = null } = manifestOf(release)
    const installed = plugins.installed().find(({ folder }) => folder === release.folder)
    // Any difference in version counts as an update; the two are not compared for which is newer.
    const isCurrent = installed && plugins.manifestOf(installed.instanceKey).version === version
    return {
      ...{ pluginId: release.folder, wispId: id, releaseId: idOf(release), name, version, description, author },
      ...{ organizationId: null, scope: 'public', defaultInstall: false, publishedAt: PUBLISHED },
      installState: !installed ? 'not-installed' : isCurrent ? 'installed' : 'update-available',
      ...{ enabled: installed?.enabled ?? null, sourceType: 'server', sourceMarketName: null, icon: null },
      ...(installed && !isCurrent && { updateRequiresConsent: true }),
    }
  }

  return {
    items: (): MarketItem[] => RELEASES.filter(isThere).map(itemOf),
    find(pluginId: string): Release {
      const release = RELEASES.find((candidate) => candidate.folder === pluginId && isThere(candidate))
      // A withdrawn release gives the same refusal as one that never existed.
      if (!release) throw unknownId('plugin in the shop')
      return release
    },
    manifestOf,
    releaseIdOf: idOf,
    detail(pluginId: string): PluginManagementDetail {
      // Goes through `this`, so `detail` has to be called on the shop object and not pulled out of
      // it.
      const release = this.find(pluginId)
      const detail = { ...itemOf(release), manifest: manifestOf(release) }
      // The detail is already built at this point, so the reader still gets it; the next `find`
      // for this release refuses.
      if (release.isWithdrawnWhenRead) store.setValue(WITHDRAWN, [...withdrawn(), idOf(release)])
      return detail
    },
  }
}
export type Shop = ReturnType<typeof createShop>
