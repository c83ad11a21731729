import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { taskTagNameKey } from './task-tag-texts'
import type { TaskTag } from './task-tags'

const FILLS: Record<string, Extract<keyof Palette, `taskTag${string}`>> = {
  red: 'taskTagRed',
  orange: 'taskTagOrange',
  yellow: 'taskTagYellow',
  green: 'taskTagGreen',
  blue: 'taskTagBlue',
  purple: 'taskTagPurple',
  gray: 'taskTagGray',
  pink: 'taskTagPink',
  coral: 'taskTagCoral',
  teal: 'taskTagTeal',
  indigo: 'taskTagIndigo',
}

/** How a tag's colour is drawn; white, and no colour, only show by their outline. */
export function tagColorFace(color: string, colors: Palette) {
  const fill = FILLS[color]
  return fill
    ? { fill: colors[fill], check: colors.taskTagWhite, outlined: false }
    : { fill: colors.taskTagWhite, check: colors.taskTagWhiteCheck, outlined: true }
}

/** Built-in names are translated until somebody gives another one. */
export function useTaskTagName(): (tag: TaskTag) => string {
  const { t } = useTranslation()
  return (tag) => {
    const key = taskTagNameKey(tag)
    return key ? t(key) : tag.name
  }
}
