/*
 * Turns a legal statement into text with pressable links, or into bare words without them. Both
 * forms go through parseLegalSegments, so they read the same.
 */
import type { StyleProp, TextStyle } from 'react-native'
import { openUrl } from '@/platform/device/links'
import { fontWeight } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { LEGAL_LINKS, parseLegalSegments } from '../legal-links'

const openTerms = () => void openUrl(LEGAL_LINKS.termsOfService)
const openPrivacyPolicy = () => void openUrl(LEGAL_LINKS.privacyPolicy)

/** A sentence whose links lead to the terms and the privacy policy. */
export function LegalStatementText({
  statement,
  style,
  testID,
}: {
  statement: string
  style: StyleProp<TextStyle>
  testID: string
}) {
  // The links are nested in the outer text, so they wrap with the sentence. A kind other than
  // "text" or "terms" opens the privacy policy. The test id "login.consent" gives
  // "login.consent.termsLink" for the terms.
  return (
    <Text style={style}>
      {parseLegalSegments(statement).map(({ kind, text }) =>
        kind === 'text' ? (
          text
        ) : (
          <Text
            key={`${kind}:${text}`}
            accessibilityRole="link"
            onPress={kind === 'terms' ? openTerms : openPrivacyPolicy}
            suppressHighlighting
            testID={`${testID}.${kind}Link`}
            style={{ fontWeight: fontWeight.semibold, textDecorationLine: 'underline' }}
          >
            {text}
          </Text>
        ),
      )}
    </Text>
  )
}

/**
 * Keeps the words of the links, for uses such as an accessibility label that takes only a string.
 */
export const plainStatement = (statement: string) =>
  parseLegalSegments(statement)
    .map(({ text }) => text)
    .join('')
