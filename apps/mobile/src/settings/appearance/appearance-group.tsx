/*
 * Offers the language, the theme and the look of the user's bubble as rows, with a further row for
 * the style of replies when the language in effect is a classical one. Each choice row shows a
 * value from the locale or theme context and hands the new one to the setter of that context, so
 * no choice is held here.
 */
import { CLASSICAL_REPLY_STYLES } from 'tamber-shared/composer'
import { useLocale } from '@/i18n/locale-context'
import { isClassicalLocale, SUPPORTED_LOCALES } from '@/i18n/locales'
import { useTranslation } from '@/i18n/use-translation'
import { showAlert } from '@/platform/device/alerts'
import { THEME_PREFERENCES } from '@/theme/theme-preference'
import { useTheme } from '@/theme/theme-provider'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { UserBubbleRow } from '../user-bubble/user-bubble-row'
import { LANGUAGE_NAMES } from './language-names'
import { SettingsChoiceRow } from './settings-choice-row'

/**
 * Endings of translation keys: `elegant` leads to `settings.appearance.repliesElegant`. The
 * literal types let the built key be checked.
 */
const REPLY_TEXTS = { elegant: 'repliesElegant', plain: 'repliesPlain' } as const

/** What the app speaks and looks like; every open screen follows at once. */
export function AppearanceGroup() {
  const { t } = useTranslation()
  // `locale` is the choice itself and may be `system`; `effectiveLocale` is what the replies row
  // goes by, so that row doesn't depend on a language being picked by hand.
  const { locale, effectiveLocale, setLocale, classicalStyle, setClassicalStyle } = useLocale()
  const { preference, setPreference } = useTheme()
  return (
    <SettingsGroup title={t('settings.appearance.sectionTitle')} testID="settings.appearance">
      <SettingsChoiceRow
        label={t('settings.appearance.language')}
        options={[
          { id: 'system' as const, label: t('settings.appearance.system') },
          ...SUPPORTED_LOCALES.map((id) => ({ id, label: LANGUAGE_NAMES[id] })),
        ]}
        value={locale}
        onChange={setLocale}
        testID="settings.language"
      />
      {isClassicalLocale(effectiveLocale) ? (
        <SettingsChoiceRow
          label={t('settings.appearance.replies')}
          options={CLASSICAL_REPLY_STYLES.map((id) => ({ id, label: t(`settings.appearance.${REPLY_TEXTS[id]}`) }))}
          value={classicalStyle}
          onChange={setClassicalStyle}
          testID="settings.classicalReplies"
        />
      ) : null}
      <SettingsChoiceRow
        label={t('settings.appearance.theme')}
        options={THEME_PREFERENCES.map((id) => ({ id, label: t(`settings.appearance.${id}`) }))}
        value={preference}
        onChange={(next) => {
          // A choice that fails to be stored is told in an alert, and the rejection doesn't go
          // unhandled.
          setPreference(next).catch(() => showAlert({ title: t('settings.saveFailed') }))
        }}
        testID="settings.theme"
      />
      <UserBubbleRow />
    </SettingsGroup>
  )
}
