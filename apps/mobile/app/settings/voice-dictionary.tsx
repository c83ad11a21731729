export { VoiceDictionaryScreen as default } from '@/settings/voice/voice-dictionary-screen'
