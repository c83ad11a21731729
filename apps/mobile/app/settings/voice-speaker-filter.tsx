export { VoiceSpeakerFilterScreen as default } from '@/settings/voice/voice-speaker-filter-screen'
