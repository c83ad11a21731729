import { expect, onTestFinished, test } from 'vitest'
import { allowPlainHttpTo, refusePlainHttp } from './plain-http'

test('without encryption the app speaks to this machine and to the joined relay, and to nobody else', () => {
  const passes = (url: string) => {
    try {
      refusePlainHttp(url)
      return true
    } catch {
      return false
    }
  }
  const relay = ['http://192.168.1.5:4780/api', 'ws://192.168.1.5:4780/api/device-link/ws']
  const others = [
    'http://192.168.1.5/api',
    'http://192.168.1.5:4780@evil.example/',
    'HTTP://evil.example',
    ' http://evil.example',
    'http:/evil.example',
  ]
  expect([...relay, ...others].filter(passes)).toEqual([])
  allowPlainHttpTo('http://192.168.1.5:4780')
  onTestFinished(() => allowPlainHttpTo(null))
  expect([...relay, ...others].filter(passes)).toEqual(relay)
  expect(['https://any.example', 'http://localhost:4780/x', 'blob:http://x', 'file:///a'].every(passes)).toBe(true)
})
