/*
 * Shows a mail's recipients either as a one-line summary or as a list of text inputs, switched by
 * a state kept in the outer component. The summary first lays out every label, chip and counter in
 * an invisible layer and collects their widths. Once all are known, `fitWispCardRecipients`
 * decides how many people of each field are shown, and the rest become a count. Until then only
 * labels and counts appear.
 */
import { useState } from 'react'
import { type LayoutChangeEvent, View } from 'react-native'
import { WISP_CARD_FORM_MAX_VALUE, type WispCardFormField } from 'tamber-shared/card-forms'
import { fitWispCardRecipients, wispCardRecipients } from 'tamber-shared/card-recipients'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { TextInput } from '@/ui/text/text-input'
import { usePluginFormStyles } from '../plugin-form-styles'

type Field = Pick<WispCardFormField, 'name' | 'label' | 'value' | 'collapsed'>
interface RecipientsProps {
  fields: readonly Field[]
  disabled: boolean
  readOnly?: boolean
  onChange: (name: string, value: string) => void
}
const CHIP_WIDTH = 160
/**
 * Wide enough that the layer for measuring doesn't squeeze its texts to the width of the screen.
 */
const ROOM = 100_000

/** To whom a mail goes: names in one line, and whole lists to edit behind it. */
export function PluginCardRecipients({ fields, disabled, readOnly = false, onChange }: RecipientsProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const form = usePluginFormStyles()
  const [isExpanded, setExpanded] = useState(false)
  if (fields.length === 0) return null
  if (!isExpanded) {
    // `bcc` stays out of the summary even when it isn't marked as collapsed; a value in it still
    // counts for `hasHiddenDetails`.
    const isHidden = ({ name, collapsed }: Field) => name === 'bcc' || collapsed === true
    // The summary's key is built from these fields, so a changed name, label or value mounts it
    // anew. Widths are stored by position, and a kept state would give a new person the width of
    // the one who stood there before.
    const shown = fields.filter((field) => !isHidden(field))
    return (
      <RecipientSummary
        key={JSON.stringify(shown.map(({ name, label, value }) => [name, label, value]))}
        fields={shown}
        hasHiddenDetails={fields.some((field) => isHidden(field) && field.value.trim() !== '')}
        onExpand={() => setExpanded(true)}
        readOnly={readOnly}
      />
    )
  }
  // Here every field appears, `bcc` and collapsed ones included, with its raw value as one text.
  // `disabled` stops the typing, but the list can still be folded away.
  return (
    <View style={{ gap: spacing.sm }}>
      {fields.map(({ name, label, value }) => (
        <View key={name} style={{ gap: spacing.xs }}>
          <Text style={form.hint}>{label}</Text>
          <TextInput
            multiline
            accessibilityLabel={label}
            autoCapitalize="none"
            autoCorrect={false}
            editable={!disabled}
            maxLength={WISP_CARD_FORM_MAX_VALUE}
            onChangeText={(text) => onChange(name, text)}
            placeholderTextColor={colors.textPlaceholder}
            scrollEnabled={false}
            style={form.input}
            testID={`plugins.card.field.${name}`}
            value={value}
          />
        </View>
      ))}
      <Touchable
        accessibilityRole="button"
        accessibilityState={{ expanded: true }}
        onPress={() => setExpanded(false)}
        style={{ minHeight: 44, justifyContent: 'center', alignSelf: 'flex-start' }}
      >
        <Text style={form.link}>{t('plugins.collapseFields')}</Text>
      </Touchable>
    </View>
  )
}

interface SummaryProps {
  fields: readonly Field[]
  /**
   * True when a field left out of the summary has a value that isn't blank, which gives even a
   * read-only card a reason to unfold.
   */
  hasHiddenDetails: boolean
  readOnly: boolean
  onExpand: () => void
}

/** As many names as fit into one line. What doesn't is counted. */
function RecipientSummary({ fields, hasHiddenDetails, readOnly, onExpand }: SummaryProps) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  // Zero means the row hasn't been laid out yet.
  const [room, setRoom] = useState(0)
  const [widths, setWidths] = useState<Readonly<Record<string, number>>>({})
  const expandText = t('plugins.expandFields')
  const lists = fields.map((field) => ({ ...field, people: wispCardRecipients(field.value) }))
  // Gives an element the handler that stores its width under `key`. The update works on the latest
  // known widths, as many elements report in turn, and hands back the same object when nothing
  // changed, which spares a render.
  const measure = (key: string) => ({
    onLayout({ nativeEvent }: LayoutChangeEvent) {
      const { width } = nativeEvent.layout
      setWidths((known) => (known[key] === width ? known : { ...known, [key]: width }))
    },
  })
  // A bare plus is what an empty list shows, with nobody to count.
  const countText = (hidden: number) => (hidden > 0 ? `+${hidden}` : '+')

  // NaN stands for a width that hasn't arrived. `more` is indexed by the number of hidden people,
  // from none to all: a list of three needs the widths of "+", "+1", "+2" and "+3", since the
  // counter's text depends on the result of the fit.
  const groups = lists.map(({ name, people }) => ({
    label: widths[`label ${name}`] ?? Number.NaN,
    chips: people.map((_, at) => widths[`chip ${name} ${at}`] ?? Number.NaN),
    more: Array.from({ length: people.length + 1 }, (_, hidden) => widths[`more ${name} ${hidden}`] ?? Number.NaN),
  }))
  const expandWidth = widths.expand ?? Number.NaN
  const all = [expandWidth, ...groups.flatMap(({ label, chips, more }) => [label, ...chips, ...more])]
  // A single missing width is enough to wait, because `Number.isFinite` refuses NaN. Meanwhile
  // zero people fit, and a list of three shows as "+3".
  const isMeasured = room > 0 && all.every(Number.isFinite)
  const available = room - fields.length * spacing.sm
  // The first fit leaves out the expand button, as whether it is needed depends partly on this
  // result. Reserving its width from the start could cut names that have room without it.
  const firstFit = isMeasured ? fitWispCardRecipients(available, groups, spacing.xs) : lists.map(() => 0)
  const isCut = lists.some(({ people }, at) => (firstFit[at] ?? 0) < people.length)
  // A chip that reaches its greatest width may have its name cut off, so unfolding can show more.
  const isShortened = groups.some(({ chips }) => chips.some((chip) => chip >= CHIP_WIDTH))
  // A label that differs from the address hides that address, which the unfolded list reveals.
  const hasNames = lists.some(({ people }) => people.some(({ label, address }) => label !== address))
  // Always true for a card that can be edited. A read-only one needs something to reveal: hidden
  // details, cut lists, names in place of addresses or shortened chips.
  const canExpand = !readOnly || hasHiddenDetails || (isMeasured && isCut) || hasNames || isShortened
  // The second fit gives up the button's width and one more gap. `canExpand` rests on the first
  // fit alone, so the two can't swing back and forth.
  const fit =
    isMeasured && canExpand ? fitWispCardRecipients(available - expandWidth - spacing.sm, groups, spacing.xs) : firstFit
  // The outer view's width is the room for the row; the measuring layer is positioned absolutely
  // and doesn't widen it.
  return (
    <View onLayout={({ nativeEvent }) => setRoom(nativeEvent.layout.width)} testID="plugins.mail.recipients">
      <View aria-hidden style={styles.measuring}>
        <Text {...measure('expand')} style={styles.link}>
          {expandText}
        </Text>
        {lists.map(({ name, label, people }) => (
          <View key={name} style={{ flexDirection: 'row' }}>
            <Text {...measure(`label ${name}`)} style={styles.label}>
              {label}
            </Text>
            {people.map((person, at) => (
              <View key={person.address} {...measure(`chip ${name} ${at}`)} style={styles.chip}>
                <Text numberOfLines={1} style={styles.name}>
                  {person.label}
                </Text>
              </View>
            ))}
            {[...people, null].map((person, hidden) => (
              <Text key={person?.address ?? ''} {...measure(`more ${name} ${hidden}`)} style={styles.more}>
                {countText(hidden)}
              </Text>
            ))}
          </View>
        ))}
      </View>
      <View style={styles.row}>
        {lists.map(({ name, label, people }, at) => {
          const shown = fit[at] ?? 0
          // Every person is either a chip or part of this count: five people with two shown give
          // "+3". An empty list also gets its plus, so there is something to press.
          const hidden = people.length - shown
          return (
            <View key={name} style={styles.group}>
              <Text style={styles.label}>{label}</Text>
              {people.slice(0, shown).map((person) => (
                <Touchable
                  key={person.address}
                  accessibilityLabel={`${label}: ${person.address}`}
                  accessibilityRole={canExpand ? 'button' : 'text'}
                  disabled={!canExpand}
                  hitSlop={{ top: 8, bottom: 8 }}
                  onPress={onExpand}
                  style={styles.chip}
                >
                  <Text numberOfLines={1} style={styles.name}>
                    {person.label}
                  </Text>
                </Touchable>
              ))}
              {hidden > 0 || people.length === 0 ? (
                <Touchable
                  accessibilityLabel={`${label}: ${expandText} (${people.length})`}
                  accessibilityRole="button"
                  hitSlop={12}
                  onPress={onExpand}
                >
                  <Text style={styles.more}>{countText(hidden)}</Text>
                </Touchable>
              ) : null}
            </View>
          )
        })}
        {canExpand ? (
          <Touchable
            accessibilityRole="button"
            accessibilityState={{ expanded: false }}
            hitSlop={{ left: 12, right: 12 }}
            onPress={onExpand}
            style={styles.expand}
            testID="plugins.mail.recipients.expand"
          >
            <Text style={styles.link}>{expandText}</Text>
          </Touchable>
        ) : null}
      </View>
    </View>
  )
}

/**
 * The measuring layer and the visible row share `label`, `chip`, `name`, `more` and `link`. A
 * padding or font changed for just one of the two would make the measured widths wrong, and `row`
 * would clip what runs over.
 */
const createStyles = (colors: Palette) =>
  ({
    measuring: { position: 'absolute', opacity: 0, width: ROOM, alignItems: 'flex-start', pointerEvents: 'none' },
    row: { flexDirection: 'row', alignItems: 'center', minHeight: 44, gap: spacing.sm, overflow: 'hidden' },
    group: { flexDirection: 'row', alignItems: 'center', gap: spacing.xs, flexShrink: 1 },
    label: { ...textStyles.footnote, color: colors.textSecondary },
    chip: {
      maxWidth: CHIP_WIDTH,
      paddingHorizontal: spacing.sm,
      paddingVertical: spacing.xs,
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    name: { ...textStyles.footnote, color: colors.textPrimary },
    more: { ...textStyles.footnote, color: colors.textSecondary, paddingHorizontal: spacing.xs },
    expand: { marginLeft: 'auto', minHeight: 44, justifyContent: 'center' },
    link: { ...textStyles.footnote, color: colors.cta },
  }) as const
