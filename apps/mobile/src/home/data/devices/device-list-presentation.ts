/*
 * Divides computers into those that can be opened and those that cannot, decides which of them are
 * listed, and words the texts around the list. The counts from visibleDeviceListItems go into
 * buildDeviceListPresentation. Both must get the same showsUnavailable, or the label of the toggle
 * would not match the rows.
 */
import type { DeviceListItem } from '@/device-link/devices/device-list-items'
import { appTexts, presentationText, type TextSource } from '@/labels/presentation-text'

export interface VisibleDeviceListItems {
  /**
   * Both counts cover all the items given, whether they are listed or not.
   */
  availableCount: number
  unavailableCount: number
  /** Unavailable ones that are left out of `visibleItems`. */
  hiddenUnavailableCount: number
  /**
   * Available ones first; within each part the order of the input is kept.
   */
  visibleItems: DeviceListItem[]
}

export function splitDeviceListItems(items: readonly DeviceListItem[]) {
  return { available: items.filter((item) => item.canOpen), unavailable: items.filter((item) => !item.canOpen) }
}

/** Unavailable computers show when the user asks for them, or when there is nothing else to show. */
export function visibleDeviceListItems(
  items: readonly DeviceListItem[],
  showsUnavailable: boolean,
): VisibleDeviceListItems {
  const { available, unavailable } = splitDeviceListItems(items)
  // With none available and two unavailable, both are listed and none counts as hidden, even if
  // the user did not ask for them.
  const showsAll = showsUnavailable || available.length === 0
  return {
    availableCount: available.length,
    unavailableCount: unavailable.length,
    hiddenUnavailableCount: showsAll ? 0 : unavailable.length,
    visibleItems: showsAll ? [...available, ...unavailable] : available,
  }
}

/** The texts around a list of computers. */
export function buildDeviceListPresentation(
  counts: Pick<VisibleDeviceListItems, 'availableCount' | 'unavailableCount' | 'hiddenUnavailableCount'>,
  showsUnavailable: boolean,
  localizer: TextSource = appTexts,
) {
  const { availableCount: available, unavailableCount: unavailable, hiddenUnavailableCount: hidden } = counts
  // The fallback already has its numbers filled in; values hand the same numbers to a translation.
  const text = (key: string, fallback: string, values?: Record<string, unknown>) =>
    presentationText(localizer, `devices.presentation.deviceList.${key}`, fallback, values)
  const waiting = () => text('waitingForDesktop', '等待电脑端上线')
  // Takes functions, so that only the chosen text is looked up. None available and three
  // unavailable picks the second; none of either picks the last.
  const pick = <T>(ifAvailable: () => T, ifUnavailable: () => T, otherwise: () => T): T => {
    if (available > 0) return ifAvailable()
    return unavailable > 0 ? ifUnavailable() : otherwise()
  }
  // Only for the fallback: two available and one unavailable read "2 台可进入 · 1 台需处理". Translations
  // get a key of their own for this case instead.
  const meta = unavailable > 0 ? ` · ${unavailable} 台需处理` : ''
  // A toggle makes sense only with both kinds. Without available computers the others are listed
  // anyway, and without unavailable ones there is nothing to reveal; both labels are null then.
  const hasToggle = available > 0 && unavailable > 0
  return {
    headerSubtitle: pick(
      () => text('headerAvailable', `${available} 台电脑可控制`, { count: available }),
      () => text('headerUnavailable', `${unavailable} 台电脑暂不可用`, { count: unavailable }),
      waiting,
    ),
    filterTitle: available > 0 ? text('filterAvailable', '可控制设备') : text('filterEmpty', '没有可控制设备'),
    filterMeta: pick(
      () =>
        text(unavailable > 0 ? 'filterMetaWithUnavailable' : 'filterMeta', `${available} 台可进入${meta}`, {
          available,
          unavailable,
        }),
      () => text('showUnavailableReason', '展开的设备会显示不可用原因'),
      waiting,
    ),
    emptyTitle: text('emptyTitle', '还没有可显示的电脑'),
    emptyCopy: text('emptyCopy', '在电脑端登录同一账号，并在设置里的远程控制打开“允许同账号设备控制本机”。'),
    toggleLabel: !hasToggle
      ? null
      : showsUnavailable
        ? text('availableOnly', '只看可用')
        : text('unavailableCount', `不可用 ${hidden}`, { count: hidden }),
    toggleAccessibilityLabel: !hasToggle
      ? null
      : showsUnavailable
        ? text('hideUnavailableA11y', '隐藏不可用电脑')
        : text('showUnavailableA11y', '显示不可用电脑'),
  }
}
