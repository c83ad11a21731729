/*
 * Turns a plugin and the management state into the props of a notice, or into undefined when there
 * is nothing to ask. The buttons call the controller directly, while the hint and the disabled
 * flag are worked out from the state, so nothing is remembered between calls.
 */
import { type InstalledPlugin, pluginNeedsUiApproval } from 'tamber-shared/plugin-records/management'
import type { Translate } from '@/i18n/translator'
import type { PluginNoticeProps } from './plugin-notice'
import type { PluginManagement } from './use-plugin-management'

/** Asks whether a plugin may show pages of its own in tasks. `later`: the question can be put off. */
export function pluginUiApprovalNotice(
  plugin: InstalledPlugin | undefined,
  { state, controller }: PluginManagement,
  t: Translate,
  later = false,
): PluginNoticeProps | undefined {
  if (!plugin || !state || !controller || !pluginNeedsUiApproval(plugin)) return undefined
  const isSupported = state.snapshot?.uiCapabilityApproval === true
  // With `later`, a computer that does not report `uiCapabilityApproval` gets no notice. Without
  // it the notice still appears, with the `updateHost` hint and no buttons.
  if (later && (plugin.uiPromptSuppressed || !isSupported)) return undefined
  const isBusy = state.busy || ['running', 'confirmation', 'unknown'].includes(state.outcome)
  const disabled = isBusy || !state.online
  const action = (name: string, onPress: () => Promise<void>) => ({
    ...{ label: t(`plugins.uiApproval.${name}`), testID: `plugins.uiApproval.${name}`, disabled },
    onPress: () => void onPress(),
  })
  // False when approval is supported and nothing failed; the spread below then adds no `detail`.
  const hint = isSupported ? state.outcome === 'failed' && 'failed' : 'updateHost'
  return {
    testID: 'plugins.uiApproval',
    title: t('plugins.uiApproval.title', { name: plugin.manifest.name }),
    ...(hint && { detail: t(`plugins.uiApproval.${hint}`) }),
    actions: isSupported
      ? [
          action('enable', () => controller.approveUi(plugin)),
          ...(later ? [action('later', () => controller.deferUi(plugin))] : []),
        ]
      : [],
  }
}
