/*
 * Supplies the one plugin that previews share, as a list row, as an identity and as the
 * permissions it asks for.
 */
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { DESKTOP } from '../inside/world-inside'

/**
 * One id serves as row key, item id and instanceId; they have to agree for the row and the
 * identity to mean the same plugin.
 */
const PLUGIN = 'qa-settings'

/** The plugin whose settings are tried out. It stands on the computer inside. */
export const QA_PLUGIN: RemoteCollectionRow = {
  key: PLUGIN,
  host: { deviceId: DESKTOP, deviceName: 'QA Mac' },
  item: {
    ...{ ref: { collectionId: 'plugins', kind: 'plugin', id: PLUGIN }, revision: '1', actions: [], links: [] },
    display: { title: 'Settings Playground', subtitle: 'Original plugin settings on your computer' },
  },
}
/**
 * Names the same computer as the row's host does.
 */
export const QA_IDENTITY = {
  ...{ deviceId: DESKTOP, instanceId: PLUGIN },
  expectedInstalledApproval: 'legacy-unapproved',
}
export const QA_PERMISSIONS = [
  {
    ...{ kind: 'network', labelKey: 'networkHost', title: 'Network access' },
    description: 'Connect to the service you configure.',
  },
  {
    ...{ kind: 'network', labelKey: 'networkSecret', title: 'Account credentials' },
    description: 'Stored on the selected computer.',
  },
]
