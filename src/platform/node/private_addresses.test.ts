import { networkInterfaces } from 'node:os'
import { expect, test, vi } from 'vitest'
import { isPrivate } from './private_addresses.ts'

vi.mock(import('node:os'), async (load) => ({ ...(await load()), networkInterfaces: vi.fn() }))

test.each([
  { own: '192.168.1.5/24', home: ['192.168.7.1', '127.0.0.1', '169.254.1.1', '::1', 'fe80::1', 'fd00::1'] },
  { own: '192.168.1.5/24', away: ['10.0.0.1', '172.16.0.1', '172.31.9.9', '100.64.0.1', '100.127.9.9', '2001:db8::1'] },
  { own: '10.0.0.5/24', home: ['10.0.0.1', '::ffff:10.0.0.1', '192.168.1.1'], away: ['10.8.0.1', '172.16.0.1'] },
  { own: '172.20.0.5/16', home: ['172.20.9.1'], away: ['172.21.0.1', '10.0.0.1'] },
  { own: '100.70.0.5/10', home: ['100.64.0.1'], away: ['100.63.0.1'] },
  { own: '203.0.113.5/24', away: ['203.0.113.6'] },
  { own: '2001:db8:1:2::5/64', home: ['2001:db8:1:2::9'], away: ['2001:db8:1:3::9', '10.0.0.1'] },
  { own: '2001:db8:1:2::5/128', home: ['2001:db8:1:2::9'], away: ['2001:db8:1:3::9'] },
])('for a machine at $own, $home are in this home, and $away are not', ({ own, home = [], away = [] }) => {
  const [address] = own.split('/') as [string]
  const family = address.includes(':') ? 'IPv6' : 'IPv4'
  vi.mocked(networkInterfaces).mockReturnValue({ eth0: [{ address, family, cidr: own } as never] })
  expect([...home, ...away].filter(isPrivate)).toEqual(home)
})
