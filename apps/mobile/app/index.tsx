import { Text, View } from 'react-native'
import { INVOKE_TIMEOUT } from 'tamber-shared/protocol'
export default function Index() {
  return (
    <View>
      <Text>Hello {INVOKE_TIMEOUT}</Text>
    </View>
  )
}
