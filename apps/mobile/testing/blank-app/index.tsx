import { Text } from 'react-native'

/** The least that this stack can draw. */
export default function BlankScreen() {
  return <Text>Nothing here</Text>
}
