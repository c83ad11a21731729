/*
 * Lays out a group of settings: a title, a card with divided rows, and notes under it. The group
 * takes its own properties and hands the remaining ones to the footer, which decides for itself
 * whether it has anything to draw. Without rows, card and footer are both left out and only the
 * title can remain.
 */
import { Children, isValidElement, type ReactNode } from 'react'
import { View } from 'react-native'
import { DisclosureItem } from '../disclosure/disclosure-item'
import { Text } from '../text/text'
import { useSettingsRowStyles } from './settings-row-styles'

export interface SettingsFooterMessage {
  text: string
  /**
   * Also serves as the React key, so it must be unique among the messages of one group; without it
   * the position is used.
   */
  testID?: string
}

interface FooterProps {
  footer?: string
  footerTestID?: string
  /** Said aloud when they appear or change. */
  messages?: (SettingsFooterMessage | false | null | undefined)[]
}

interface SettingsGroupProps extends FooterProps {
  title?: string
  /**
   * Drawn only together with a title.
   */
  titleAccessory?: ReactNode
  children?: ReactNode
  testID?: string
}

/** A titled card of rows with lines between them. */
export function SettingsGroup({ title, titleAccessory, children, testID, ...footer }: SettingsGroupProps) {
  const styles = useSettingsRowStyles()
  // Drops null, undefined and booleans and gives elements stable keys, so a row switched off by a
  // condition leaves no stray divider. A fragment counts as one row, with no lines inside it.
  const rows = Children.toArray(children)
  return (
    <DisclosureItem style={styles.group} testID={testID}>
      {title ? (
        <View style={styles.groupTitleRow}>
          <Text accessibilityRole="header" style={styles.groupTitle}>
            {title}
          </Text>
          {titleAccessory}
        </View>
      ) : null}
      {rows.length > 0 ? (
        <>
          <DisclosureItem nested style={styles.card}>
            {rows.map((row, index) => (
              <DisclosureItem key={(isValidElement(row) && row.key) || index} exit nested>
                {index > 0 ? <View style={styles.divider} /> : null}
                {row}
              </DisclosureItem>
            ))}
          </DisclosureItem>
          <SettingsGroupFooter {...footer} />
        </>
      ) : null}
    </DisclosureItem>
  )
}

function SettingsGroupFooter({ footer, footerTestID, messages = [] }: FooterProps) {
  const styles = useSettingsRowStyles()
  // Lets callers write a condition in place of a message; the comparisons also narrow the type for
  // the code below.
  const shown = messages.filter((message) => message !== null && message !== undefined && message !== false)
  // An empty stack would still count as a child and add the group's gap below the card.
  if (!footer && shown.length === 0) return null
  return (
    <View style={styles.groupFooterStack}>
      {footer ? (
        <Text style={styles.groupFooter} testID={footerTestID}>
          {footer}
        </Text>
      ) : null}
      {shown.map((message, index) => (
        <Text
          key={message.testID ?? index}
          accessibilityLiveRegion="polite"
          style={styles.groupFooter}
          testID={message.testID}
        >
          {message.text}
        </Text>
      ))}
    </View>
  )
}
