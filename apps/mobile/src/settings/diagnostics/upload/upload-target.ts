import { asRecord, matches, parseJson } from '@/lib/read-record'

/** Where support reads what people send: a store of one project of the log service. */
export interface DiagnosticUploadTarget {
  region: string
  project: string
  logstore: string
  endpointHost: string
}

const REGIONS = ['cn', 'global', 'dev']
const NAME = /^[a-z0-9][a-z0-9-]*$/
const ENDPOINT = /^[a-z0-9][a-z0-9-]*\.log\.aliyuncs\.com$/

/** Null when the build names no target, or one that is not of its own region. */
export function parseDiagnosticUploadTarget(rawTarget: string, region: string): DiagnosticUploadTarget | null {
  const target = asRecord(parseJson(rawTarget))
  if (!target || target.region !== region || !REGIONS.includes(region)) return null
  const { project, logstore, endpointHost } = target
  if (!matches(NAME, project) || !matches(NAME, logstore) || !matches(ENDPOINT, endpointHost)) return null
  return { region, project, logstore, endpointHost }
}
