import { asRecord } from 'tamber-shared/read-record'
import { invalidParams } from '../server/reply.ts'
import type { Routes } from '../server/router.ts'

/** What somebody has sent to support. */
export interface LogUpload {
  code: string
  /** The whole body, as the log service would keep it. */
  body: Record<string, unknown>
}

const KEPT = 50

/** The log service takes records from anybody and answers nothing; support finds them by their code. */
export function createLogService(print: (line: string) => void) {
  const uploads: LogUpload[] = []
  const routes: Routes = {
    'POST /logstores/:store/track': ({ body, headers }) => {
      const code = asRecord(body.__tags__)?.uploadCode
      const { __logs__: logs } = body
      if (headers['x-log-apiversion'] !== '0.6.0' || typeof code !== 'string' || !Array.isArray(logs))
        throw invalidParams('These are no log records')
      uploads.unshift({ code, body })
      uploads.length = Math.min(uploads.length, KEPT)
      print(`${logs.length} log records from a phone: ${code}`)
      return {}
    },
  }
  return { routes, find: (code: string) => uploads.find((upload) => upload.code === code) ?? null }
}
