/*
 * Lists the sources by which the models can be narrowed, first those without a computer's heading,
 * then one group for each other computer. The filters arrive fully described and are merely split
 * and drawn here. A tap reports the filter's id; the caller decides what follows, and marks the
 * choice by passing that id back as value.
 */
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing, textStyles } from '@/theme/tokens'
import { ChosenMark } from '@/ui/buttons/chosen-mark'
import { Touchable } from '@/ui/buttons/touchable'
import { ContextSheetGroup } from '@/ui/context-sheet/context-sheet-rows'
import { Text } from '@/ui/text/text'
import { ModelQuotaBar } from '../marks/quota-bar'
import { groupSourceFilters } from '../pickers/model-row-texts'
import type { UnifiedSourceFilter } from '../unified/picker-types'
import { SourceMark } from './picker-search'

interface SourcesProps {
  filters: readonly UnifiedSourceFilter[]
  /**
   * The id of the chosen filter. If it matches none of the filters, no row is marked.
   */
  value: string
  onChange: (id: string) => void
  testID: string
}

/** Whose models there are, and what is left of each account. */
export function PickerSources({ filters, value, onChange, testID }: SourcesProps) {
  const { t } = useTranslation()
  const { local, devices } = groupSourceFilters(filters)
  // Shared by both kinds of groups, so a source looks and reacts the same in either. The id serves
  // as key and as the end of the testID, and so has to be unique within the list.
  const draw = (filter: UnifiedSourceFilter) => (
    <SourceRow
      key={filter.id}
      filter={filter}
      selected={filter.id === value}
      onPress={() => onChange(filter.id)}
      testID={`${testID}.${filter.id}`}
    />
  )
  return (
    <>
      <ContextSheetGroup label={t('models.unified.source')}>{local.map(draw)}</ContextSheetGroup>
      {devices.map(({ deviceId, name, filters: own }) => (
        <ContextSheetGroup key={deviceId} label={name}>
          {own.map(draw)}
        </ContextSheetGroup>
      ))}
    </>
  )
}

interface SourceRowProps {
  filter: UnifiedSourceFilter
  selected: boolean
  onPress: () => void
  testID: string
}

function SourceRow({ filter, selected, onPress, testID }: SourceRowProps) {
  const styles = useThemedStyles(createStyles)
  const { quota, remote } = filter
  // Under a computer's heading the provider's own label is enough; the filter's full label would
  // name the computer again.
  const label = remote?.providerLabel ?? filter.label
  // The accounts behind a provider say more than their average.
  const lines = quota && 'members' in quota ? [quota.summary, ...quota.members.map((member) => member.label)] : []
  // A quota with members gets its summary and one line for each member; any other quota gets its
  // single label. The bar depends on remaining alone: 0 still draws an empty account's bar, while
  // undefined draws none. The spoken label uses the quota's short label instead of reading out the
  // members.
  return (
    <Touchable
      accessibilityLabel={[label, quota?.label].filter(Boolean).join(', ')}
      accessibilityState={{ selected }}
      onPress={onPress}
      style={styles.row}
      testID={testID}
    >
      <View style={styles.mark}>
        <SourceMark filter={filter} active={selected} />
      </View>
      <View style={styles.texts}>
        <Text numberOfLines={1} style={styles.title}>
          {label}
        </Text>
        {lines.map((line) => (
          <Text key={line} numberOfLines={1} style={styles.detail}>
            {line}
          </Text>
        ))}
        {quota && lines.length === 0 ? <Text style={styles.detail}>{quota.label}</Text> : null}
      </View>
      {quota?.remaining === undefined ? null : <ModelQuotaBar remaining={quota.remaining} label={quota.label} />}
      {selected ? <ChosenMark /> : null}
    </Touchable>
  )
}

/**
 * The marks' column has a fixed width, so the names line up whatever icon stands before them.
 */
const createStyles = (colors: Palette) =>
  ({
    row: { minHeight: 48, flexDirection: 'row', alignItems: 'center', gap: spacing.md, paddingVertical: spacing.xs },
    mark: { width: 28, alignItems: 'center' },
    texts: { flex: 1, minWidth: 0 },
    title: { ...textStyles.body, color: colors.textPrimary },
    detail: { ...textStyles.footnote, color: colors.textSecondary },
  }) as const
