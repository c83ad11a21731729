import type { MobileChoiceOption } from '@/device-link/provider/catalogs/agent-capabilities'

const asksFirst = (id: string) => id === 'default' || id === 'ask'

/** The modes to choose from: planning is chosen elsewhere, and the two ways of asking share one place. */
export function permissionOptionsForDisplay(
  options: readonly MobileChoiceOption[],
  activeMode: string,
): readonly MobileChoiceOption[] {
  const asking = options.filter(({ id }) => asksFirst(id))
  const chosen =
    asking.find(({ id }) => id === activeMode) ?? asking.find(({ id }) => id === 'ask') ?? asking[0] ?? null
  return options.flatMap((option) => {
    if (option.id === 'plan') return []
    if (!asksFirst(option.id)) return [option]
    return option === asking[0] && chosen ? [chosen] : []
  })
}
