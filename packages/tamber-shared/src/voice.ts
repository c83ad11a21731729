export const VOICE_DICTIONARY_MAX_ENTRIES = 1_000
export const VOICE_DICTIONARY_MAX_ALIASES = 8

/** Pushed by a computer whenever its dictation dictionary changed. */
export const DEVICE_LINK_VOICE_DICTIONARY_SNAPSHOT_CHANNEL = 'device-link:voice:dictionary-snapshot'
