/*
 * Lays out a companion's first page from the panels that its computer sent: the face, two groups
 * of known pages, the remaining panels and, last, deletion. A known page has a row if its panel
 * was sent or if it can be read without one. `useSummaries` supplies the short text at the end of
 * a row. Taps go to the CompanionProfile, which settles an unsaved draft before it moves on; no
 * state is kept here.
 */
import {
  BookOpen,
  CalendarClock,
  Cpu,
  FileStack,
  GraduationCap,
  type LucideIcon,
  MessagesSquare,
  SlidersHorizontal,
  Trash2,
} from 'lucide-react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useModelName } from '@/models/providers/use-model-name'
import { resolveRemoteText } from '@/resources/remote-text'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { ContextSheetGroup, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { readCompanionModelChain } from '../models/model-chain'
import { agentKindOf } from '../models/model-routes'
import { CompanionFace } from './companion-face'
import type { CompanionProfile } from './companion-profile'
import { PanelList } from './panel-list'
import { type CompanionProfileData, panelOf } from './profile-data'

/** The pages that the phone knows by name, as they stand below each other; a panel of another name follows them. */
const PAGES: readonly (readonly [page: string, Icon: LucideIcon][])[] = [
  [
    ['settings', SlidersHorizontal],
    ['models', Cpu],
    ['skills', GraduationCap],
    ['memory', BookOpen],
  ],
  [
    ['automations', CalendarClock],
    ['channelTasks', MessagesSquare],
    ['artifacts', FileStack],
  ],
]
/** These are read by themselves; the others need a panel. */
const ALWAYS_THERE = ['automations', 'channelTasks', 'artifacts']
/**
 * Panels with a place of their own on this page. PanelList leaves them out, so none shows twice; a
 * page added to PAGES is covered by itself.
 */
const NAMED = [...PAGES.flat().map(([page]) => page), 'delete']

/**
 * `disabled` holds back the rows, while `online` is handed on to the face alone.
 */
interface HomeProps {
  profile: CompanionProfile
  data: CompanionProfileData
  deviceId: string
  online: boolean
  disabled: boolean
}

/** Who the companion is, and what can be looked at and changed. */
export function HomePage({ profile, data, deviceId, online, disabled }: HomeProps) {
  const { t, language } = useTranslation()
  const { colors } = useTheme()
  const icon = { size: iconSize.lg, strokeWidth: iconStroke.regular }
  const summaryOf = useSummaries(data, deviceId)
  const deletion = panelOf(data, 'delete')
  // The computer's title comes first; the phone's own translation stands in when the panel or its
  // title is missing.
  const nameOf = (page: string) =>
    resolveRemoteText(panelOf(data, page)?.title, language) || t(`devices.companionProfile.pages.${page}`)
  return (
    <>
      <CompanionFace
        resource={data.resource}
        {...{ deviceId, online, disabled }}
        onPress={() => void profile.open('avatar')}
      />
      {PAGES.map((group) => (
        <ContextSheetGroup key={group[0]?.[0]}>
          {group.map(([page, Icon]) =>
            ALWAYS_THERE.includes(page) || panelOf(data, page) ? (
              <ContextSheetRow
                key={page}
                icon={<Icon {...icon} color={colors.textSecondary} />}
                label={nameOf(page)}
                value={summaryOf(page)}
                trailing="chevron"
                disabled={disabled}
                onPress={() => void profile.open(page)}
                testID={`companion.profile.open.${page}`}
              />
            ) : null,
          )}
        </ContextSheetGroup>
      ))}
      <PanelList
        panels={data.panels.filter(({ id, text, action, entries }) => {
          // A panel with nothing to run, list or read gets no row; an empty list of entries counts
          // as nothing.
          return !NAMED.includes(id) && (action || entries?.length || text)
        })}
        disabled={disabled}
        onOpenEntry={({ resourceId, title }) => void profile.openEditor(resourceId, title)}
        onOpenPanel={({ id }) => void profile.open(id)}
        onRun={(panel) => void profile.submit(panel)}
      />
      {deletion?.action ? (
        <ContextSheetGroup>
          <ContextSheetRow
            destructive
            icon={<Trash2 {...icon} color={colors.destructive} />}
            label={nameOf('delete')}
            disabled={disabled}
            onPress={() => void (deletion.action?.fields.length ? profile.open('delete') : profile.submit(deletion))}
            testID="companion.profile.open.delete"
          />
        </ContextSheetGroup>
      ) : null}
    </>
  )
}

/** What a row says without being opened. */
function useSummaries(data: CompanionProfileData, deviceId: string): (page: string) => string | undefined {
  // The hook runs once, out here, because the function returned below is called for each row, and
  // some rows are skipped.
  const nameOf = useModelName(deviceId)
  return (page) => {
    // Without a panel there is no count and the row stays silent. A count of 0 does show, as "0",
    // since only undefined is left out.
    const { count, values = {} } = panelOf(data, page) ?? {}
    if (page !== 'models') return count === undefined ? undefined : String(count)
    // Only the first route of the chain is named: with two routes, the second doesn't appear. A
    // companion that follows the default names none, even if a chain is stored.
    const [primary] = values.followsDefault === true ? [] : readCompanionModelChain(values.modelChain)
    return primary && nameOf(agentKindOf(primary), primary.model)
  }
}
