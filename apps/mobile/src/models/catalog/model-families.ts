/*
 * Sorts model ids into families and decides from them whether a switch in the middle of a task
 * needs a question. Equal families and the two GPT ones pass without one; for other pairs a
 * translated confirmation is put together.
 */
import { isCodexGatewayWireModel } from 'model-providers/model-categories'
import { i18n } from '@/i18n/i18n'
import type { ConfirmRequest } from '@/ui/sheets/confirm'

export type MobileModelCategory = 'anthropic' | 'gpt' | 'gpt-budget' | 'google' | 'ungrouped'

export function categorizeMobileModel(modelId: string): MobileModelCategory {
  const id = modelId.toLowerCase()
  // Without a slash lastIndexOf gives -1, so the slice starts at 0 and keeps the whole id;
  // vendor/Claude-x becomes claude-x and counts as anthropic.
  const name = id.slice(id.lastIndexOf('/') + 1)
  const begins = (start: string) => id.startsWith(start) || name.startsWith(start)
  if (begins('claude-')) return 'anthropic'
  // Comes before the gpt- test, which would otherwise claim each gateway model whose id begins
  // that way.
  if (isCodexGatewayWireModel(id)) return 'gpt-budget'
  if (begins('gpt-')) return 'gpt'
  return begins('gemini-') ? 'google' : 'ungrouped'
}

const isGpt = (category: MobileModelCategory) => category === 'gpt' || category === 'gpt-budget'

export const isMobileHistoryCompatibleModelSwitch = (from: MobileModelCategory, to: MobileModelCategory): boolean =>
  from !== to && isGpt(from) && isGpt(to)

interface ModelSwitch {
  currentModelId: string
  targetModelId: string
  targetName: string
  messageCount: number
}

/** What to ask before a task with a history goes on with a model that may not understand it; null for no question. */
export function buildMobileModelSwitchConfirmation(change: ModelSwitch): ConfirmRequest | null {
  const { currentModelId, targetModelId, targetName: model, messageCount } = change
  if (!currentModelId || !targetModelId || currentModelId === targetModelId || messageCount <= 0) return null
  const [from, to] = [categorizeMobileModel(currentModelId), categorizeMobileModel(targetModelId)]
  // Two different ungrouped models also count as equal here, so no question is asked.
  if (from === to || isMobileHistoryCompatibleModelSwitch(from, to)) return null
  return {
    title: i18n.t('models.familySwitch.title', { model }),
    message: i18n.t('models.familySwitch.message', { model }),
    cancelLabel: i18n.t('models.contextWindowSwitch.cancel'),
    confirmLabel: i18n.t('models.contextWindowSwitch.confirm'),
    cancelable: true,
  }
}
