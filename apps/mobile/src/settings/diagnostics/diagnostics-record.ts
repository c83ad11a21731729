/** Where the choice to record is kept, with the events of the last days. */
export const DIAGNOSTICS_KEY = 'zephyn.mobile.localDiagnostics.v1'
