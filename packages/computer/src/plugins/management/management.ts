/*
 * Turns named management actions into calls on the shop, on the installed plugins and on the
 * operations that change them. The returned function reads the input and picks the action by name;
 * "snapshot" and "detail" answer with facts, while "begin", "ui-consent", "answer" and "operation"
 * answer with the receipt of an operation.
 */
import type { PluginManagementSnapshot } from 'tamber-shared/plugin-records/management'
import { fields, text } from '../../channels/arguments.ts'
import type { Desktop } from '../../desktop.ts'
import { unknownId } from '../../refusal.ts'
import { createPluginOperations } from './operations.ts'
import { iconOf } from './plugin-facts.ts'
import { createShop } from './shop.ts'

/** Answers the actions "management:…" of phones that look after the plugins of this computer. */
export function createPluginManagement(desktop: Desktop) {
  const { plugins } = desktop
  const shop = createShop(desktop)
  // Gets the same shop object that the snapshot and details use.
  const operations = createPluginOperations(desktop, shop)
  // A function, so that each request sees the plugins as they are at that moment.
  const snapshot = (): PluginManagementSnapshot => ({
    version: 1,
    wisps: plugins.installed().map(({ instanceKey, enabled, approval, uiCapabilityApproved, uiPromptSuppressed }) => ({
      ...{ instanceKey, enabled, approval, iconDataUrl: iconOf(desktop, instanceKey) },
      manifest: plugins.manifestOf(instanceKey) as PluginManagementSnapshot['wisps'][number]['manifest'],
      ...(uiCapabilityApproved && { uiCapabilityApproved }),
      ...(uiPromptSuppressed && { uiPromptSuppressed }),
    })),
    market: { items: shop.items(), unavailableReason: null, customSourceNames: [], unavailableCustomSourceNames: [] },
    ...{ uiCapabilityApproval: true, settingsPage: true },
  })
  return (name: string, value: unknown): unknown => {
    // Actions without arguments, such as "caps", may come with no value at all.
    const input = fields(value ?? {})
    switch (name) {
      case 'caps':
        return { version: 1 }
      case 'snapshot':
        return snapshot()
      case 'detail':
        return shop.detail(text(input.pluginId, 'pluginId'))
      case 'begin':
      // Both start an operation; the kind in the input tells them apart.
      case 'ui-consent':
        return operations.begin(input)
      case 'answer':
        return operations.answer(input)
      case 'operation':
        return operations.operation(input)
      default:
        throw unknownId('action')
    }
  }
}
