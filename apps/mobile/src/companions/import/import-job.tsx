/*
 * Shows the state of one import as a line with a sign or a spinner, followed by remarks on entries
 * that did not come through. `importStateOf` reduces the job's receipt to one word, and that word
 * picks the text, the icon, the colour and the test id. The remarks come from the receipt's
 * checks, with names looked up in the job's entries.
 */
import { CircleAlert, CircleCheck } from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { ContextSheetGroup, ContextSheetNote, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import type { CompanionImportState } from './companion-import'
import { importCheckText } from './import-texts'

/**
 * Limits the rows that are rendered; remarks beyond the first hundred are left out without a
 * notice.
 */
const SHOWN = 100

/** How an import stands. */
export function ImportJob({ job, isMoving }: { job: NonNullable<CompanionImportState['job']>; isMoving: boolean }) {
  const { name, receipt, entries = [] } = job
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const state = importStateOf(job)
  // Only a real receipt has checks; `null` and `'unheard'` stand in its place while there is none.
  const checks = receipt === null || receipt === 'unheard' ? [] : receipt.checks
  // A failed entry is always told. A skipped one is told only if it has a code: skipped without a
  // code gives no row.
  const remarks = checks.filter(({ status, code }) => status === 'failed' || (status === 'skipped' && code))
  // Built only when there is something to look up. An entry that is not in the job is shown by its
  // id instead.
  const names = new Map(remarks.length > 0 ? entries.map((entry) => [entry.id, entry.name]) : [])
  // Any state but `complete` gets the alert sign, though the spinner takes its place while
  // `isMoving` is set.
  const Sign = state === 'complete' ? CircleCheck : CircleAlert
  return (
    <>
      <View accessibilityLiveRegion="polite" style={styles.line} testID={`companion.import.${state}`}>
        {isMoving ? (
          <Spinner color={colors.textSecondary} />
        ) : (
          <Sign
            size={iconSize.lg}
            strokeWidth={iconStroke.regular}
            color={state === 'complete' ? colors.statusDone : colors.statusAwaiting}
          />
        )}
        <Text style={styles.words}>{t(`devices.companionImport.${state}`, { name })}</Text>
      </View>
      {state === 'running' ? <ContextSheetNote text={t('devices.companionImport.runningHint')} /> : null}
      {remarks.length > 0 ? (
        <ContextSheetGroup>
          {remarks.slice(0, SHOWN).map(({ entryId, code }) => (
            <ContextSheetRow
              key={entryId}
              label={names.get(entryId) ?? entryId}
              detail={importCheckText(code, t)}
              detailLines={3}
              testID="companion.import.remark"
            />
          ))}
        </ContextSheetGroup>
      ) : null}
    </>
  )
}

/**
 * Also the source of the state type that the action buttons use, so a new return value has to be
 * given buttons and a text as well.
 */
export function importStateOf({ receipt }: NonNullable<CompanionImportState['job']>) {
  if (receipt === null) return 'asking'
  return receipt === 'unheard' ? receipt : STATES[receipt.status]
}
/**
 * `as const` keeps the values as literal types; as plain strings they could not index the table of
 * buttons.
 */
const STATES = { running: 'running', complete: 'complete', 'needs-attention': 'attention' } as const

const createStyles = (colors: Palette) =>
  ({
    line: { flexDirection: 'row', alignItems: 'center', gap: spacing.md, paddingTop: spacing.lg },
    words: { ...textStyles.body, flex: 1, color: colors.textPrimary },
  }) as const
