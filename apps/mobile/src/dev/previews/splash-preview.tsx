import { MobileLoginHandoffStage } from '@/auth/login/login-handoff-stage'

/** What stands on the screen while the app starts. */
export default function SplashPreviewScreen() {
  return <MobileLoginHandoffStage accessibilityLabel="Zephyn" testID="startup.splash" />
}
