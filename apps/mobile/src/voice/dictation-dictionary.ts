/** A computer's dictation dictionary. The phone has no dictation yet that could use it. */
export function applyMobileVoiceDictionarySnapshot(_deviceId: string, _snapshot: unknown): void {}
