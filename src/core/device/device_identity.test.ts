import { expect, test } from 'vitest'
import { configureLogger } from '../log/logger.ts'
import { deviceIdFrom } from './device_identity.ts'

configureLogger({ print: () => {} })

const random = () => Uint8Array.of(1, 35, 69, 103, 137, 171)
const fromMachine = '9F:86:D0:81:88:4C'
const fromChance = '01:23:45:67:89:AB'

test.each([
  { stored: 'AA:BB:CC:DD:EE:FF', machineId: 'test', id: 'AA:BB:CC:DD:EE:FF' },
  { stored: 'aa:bb:cc:dd:ee:ff', machineId: 'test', id: fromMachine },
  { stored: '02:00:00:00:00:00', machineId: 'test', id: fromMachine },
  { stored: 7, machineId: 'test', id: fromMachine },
  { stored: undefined, machineId: null, id: fromChance },
])('stored $stored on the machine $machineId', ({ stored, machineId, id }) => {
  expect(deviceIdFrom(stored, machineId, random)).toBe(id)
})

test('a broken source of chance is noticed', () => {
  expect(() => deviceIdFrom(undefined, null, () => new Uint8Array(6))).toThrow('8 times in a row')
})
