/*
 * Renders a sheet with a sample bubble, a radio group of presets and a section for a custom
 * colour. UserBubbleSettings reads the stored preference and hands it to both choosers, which
 * report a choice through one shared callback that saves it. A tap on a preset or hue saves at
 * once, while typed text waits for the apply button. The sample takes no props: it reads the tint
 * from its own hook, so it shows what the appearance store holds and not what is half typed.
 */
import { Check } from 'lucide-react-native'
import { useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { showAlert } from '@/platform/device/alerts'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import {
  resolveMobileUserBubbleColors,
  useUserBubbleAppearance,
  useUserBubbleTint,
} from '@/theme/user-bubble/use-user-bubble-appearance'
import { userBubbleBox } from '@/theme/user-bubble/user-bubble-box'
import {
  bubbleHueColor,
  parseUserBubblePreference,
  USER_BUBBLE_PRESETS,
  type UserBubblePreference,
} from '@/theme/user-bubble/user-bubble-colors'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { Touchable } from '@/ui/buttons/touchable'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { ContextSheetNote } from '@/ui/context-sheet/context-sheet-rows'
import { ContextSheetTextField } from '@/ui/context-sheet/context-sheet-text-field'
import { Text } from '@/ui/text/text'

/**
 * Twelve hues 30 apart, from which 360 is left out because on a colour circle it is 0 again. The
 * colours made from them serve as React keys and test IDs, so two hues must not yield the same
 * string.
 */
const HUES = [0, 30, 60, 90, 120, 150, 180, 210, 240, 270, 300, 330]
/**
 * Takes a hash and exactly six hex digits in either case: "#2e80c6" and "#2E80C6" pass, "2e80c6"
 * and "#28c" don't. The pattern has no g flag, so test() keeps no position between renders.
 */
const COLOR = /^#[0-9a-f]{6}$/i

/** Chooses the colour of the user's own bubbles. A tap is enough: the sample and every open task follow. */
export function UserBubbleSettings({ visible, onClose }: { visible: boolean; onClose(): void }) {
  const { t } = useTranslation()
  const { preference, setPreference } = useUserBubbleAppearance()
  // Saves without blocking the sheet. When the promise rejects, the alert's retry button calls
  // apply again with the same choice, so a second failure brings the alert back; cancel just
  // closes it.
  const apply = (chosen: UserBubblePreference) => {
    setPreference(chosen).catch(() =>
      showAlert({
        title: t('settings.appearance.userBubble.title'),
        message: t('settings.appearance.userBubble.saveFailed'),
        buttons: [
          { label: t('settings.appearance.userBubble.cancel'), style: 'cancel' },
          { label: t('settings.appearance.userBubble.retry'), onPress: () => apply(chosen) },
        ],
      }),
    )
  }
  return (
    <ContextSheet
      visible={visible}
      title={t('settings.appearance.userBubble.title')}
      onClose={onClose}
      testID="settings.userBubble.sheet"
    >
      <SampleBubble />
      <Presets chosen={preference} onChoose={apply} />
      <CustomColor chosen={preference} onChoose={apply} />
    </ContextSheet>
  )
}

/**
 * The tint comes after the base style in the array, so its values win over the colours of
 * userBubbleBox where both set the same property.
 */
function SampleBubble() {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  return (
    <View style={[styles.sample, useUserBubbleTint()]} testID="settings.userBubble.sample">
      <Text style={styles.sampleText}>{t('settings.appearance.userBubble.sample')}</Text>
    </View>
  )
}

/**
 * Shared by Presets and CustomColor, since a preference is either the name of a preset or a colour
 * that starts with "#". Both compare chosen with their own options; a typed colour that is not
 * among the hues leaves both groups without a check mark.
 */
interface ChoiceProps {
  chosen: UserBubblePreference
  onChoose(preference: UserBubblePreference): void
}

function Presets({ chosen, onChoose }: ChoiceProps) {
  const { t } = useTranslation()
  const { mode, colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  return (
    <View accessibilityRole="radiogroup" style={styles.presets}>
      {USER_BUBBLE_PRESETS.map((preset) => {
        // May be empty for a preset without colours of its own. The swatch then keeps the
        // background and border from createStyles, which are the palette's ownUserBubble and
        // border.
        const tint = resolveMobileUserBubbleColors(preset, mode, colors)
        // The preset's name is part of the translation key and of the test ID, so a new entry in
        // USER_BUBBLE_PRESETS needs a text under settings.appearance.userBubble as well.
        const label = t(`settings.appearance.userBubble.${preset}`)
        return (
          <Touchable
            key={preset}
            accessibilityRole="radio"
            accessibilityLabel={label}
            accessibilityState={{ checked: preset === chosen }}
            onPress={() => onChoose(preset)}
            testID={`settings.userBubble.${preset}`}
            style={styles.preset}
          >
            <View style={[styles.swatch, tint && { backgroundColor: tint.background, borderColor: tint.border }]}>
              {preset === chosen ? (
                <Check size={iconSize.md} strokeWidth={iconStroke.medium} color={colors.textPrimary} />
              ) : null}
            </View>
            <Text numberOfLines={1} style={styles.presetLabel}>
              {label}
            </Text>
          </Touchable>
        )
      })}
    </View>
  )
}

function CustomColor({ chosen, onChoose }: ChoiceProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // The stored preference fills the field when the section first mounts; a preset leaves it empty
  // so that the placeholder shows. From then on the draft changes through typing or through
  // choose.
  const [draft, setDraft] = useState(chosen.startsWith('#') ? chosen : '')
  // Validation, the apply button and the note below work on the trimmed text, while the field
  // keeps what was typed.
  const typed = draft.trim()
  // The note turns into an error only at seven characters, so nobody is scolded halfway. "#2e8"
  // keeps the hint and a disabled button, "#2e80cg" shows the error, "#2e80c6" enables the button.
  const isReadable = COLOR.test(typed)
  // Copies the colour into the field too, so a tapped hue can be fine-tuned by hand and a typed
  // colour appears there in lower case.
  const choose = (color: string) => {
    setDraft(color)
    onChoose(parseUserBubblePreference(color))
  }
  return (
    <View style={styles.custom}>
      <Text accessibilityRole="header" style={styles.customTitle}>
        {t('settings.appearance.userBubble.custom')}
      </Text>
      <View accessibilityRole="radiogroup" style={styles.hues}>
        {HUES.map(bubbleHueColor).map((color) => (
          <Touchable
            key={color}
            accessibilityRole="radio"
            accessibilityLabel={t('settings.appearance.userBubble.customHue', { color })}
            accessibilityState={{ checked: color === chosen }}
            onPress={() => choose(color)}
            testID={`settings.userBubble.${color}`}
            style={styles.hue}
          >
            <View style={[styles.hueFace, { backgroundColor: color }]}>
              {color === chosen ? (
                <Check size={iconSize.sm} strokeWidth={iconStroke.bold} color={colors.ctaText} />
              ) : null}
            </View>
          </Touchable>
        ))}
      </View>
      <View style={styles.fieldRow}>
        <View style={styles.field}>
          <ContextSheetTextField
            accessibilityLabel={t('settings.appearance.userBubble.custom')}
            maxLength={7}
            onChange={setDraft}
            placeholder="#2e80c6"
            testID="settings.userBubble.input"
            value={draft}
          />
        </View>
        <MainWindowActionButton
          action={{
            label: t('settings.appearance.userBubble.apply'),
            disabled: !isReadable || typed.toLowerCase() === chosen,
            // Lower case makes the comparison with chosen work: once "#2E80C6" is stored as
            // "#2e80c6", the button is disabled, because there is nothing new to apply.
            onPress: () => choose(typed.toLowerCase()),
            testID: 'settings.userBubble.apply',
          }}
        />
      </View>
      <ContextSheetNote
        text={t(`settings.appearance.userBubble.${typed.length === 7 && !isReadable ? 'customInvalid' : 'customHint'}`)}
        tone={typed.length === 7 && !isReadable ? 'error' : 'secondary'}
      />
    </View>
  )
}

const SWATCH = 44
/**
 * The visible circle is smaller than its cell, whose minHeight of 44 keeps the touch target large.
 */
const HUE = 28

/**
 * Widths in percent set the columns: 33.33% puts three presets in a row, 16.66% puts six hues in a
 * row and the twelve in two. The wrapping rows have no column gap, since any extra width would
 * push the last item of a row onto the next.
 */
const createStyles = (colors: Palette) =>
  ({
    sample: { ...userBubbleBox(colors), marginTop: spacing.md },
    sampleText: { ...textStyles.body, color: colors.textPrimary },
    presets: { flexDirection: 'row', flexWrap: 'wrap', rowGap: spacing.md, paddingTop: spacing.xl },
    preset: { width: '33.33%', alignItems: 'center', gap: spacing.xs },
    swatch: {
      width: SWATCH,
      height: SWATCH,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.pill,
      borderWidth: 1,
      borderColor: colors.border,
      backgroundColor: colors.ownUserBubble,
    },
    presetLabel: { ...textStyles.caption, color: colors.textSecondary },
    custom: { paddingTop: spacing.xl },
    customTitle: { ...textStyles.footnote, color: colors.textTertiary },
    hues: { flexDirection: 'row', flexWrap: 'wrap', paddingVertical: spacing.sm },
    hue: { width: '16.66%', minHeight: 44, alignItems: 'center', justifyContent: 'center' },
    hueFace: {
      width: HUE,
      height: HUE,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.pill,
    },
    fieldRow: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    field: { flex: 1 },
  }) as const
