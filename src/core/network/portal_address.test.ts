import { expect, test } from 'vitest'
import { loadEnvironmentFile } from '../environment.ts'
import { portalApiAddress, portalHost, portalWebAddress } from './portal_address.ts'

const api = 'https://api.tv.test/v1'

test.each([
  { env: {}, expected: [null, null, null] },
  { env: { web: 'https://tv.test' }, expected: [null, null, null] },
  { env: { api: 'http://api.tv.test' }, expected: [null, null, null] },
  { env: { api: `${api}//` }, expected: [api, null, 'api.tv.test'] },
  { env: { api, web: 'https://tv.test/my/' }, expected: [api, 'https://tv.test/my', 'tv.test'] },
  { env: { api, web: 'http://tv.test' }, expected: [api, null, 'api.tv.test'] },
  { env: { api, web: 'https://portal.example.com' }, expected: [api, null, 'api.tv.test'] },
  {
    env: { api: 'http://127.0.0.1:8898/api', web: 'http://localhost:8898' },
    expected: ['http://127.0.0.1:8898/api', 'http://localhost:8898', 'localhost'],
  },
] as { env: { api?: string; web?: string }; expected: (string | null)[] }[])(
  '$env gives $expected',
  async ({ env, expected }) => {
    await loadEnvironmentFile(async () => `API_BASE_URL=${env.api ?? ''}\nPLATFORM_WEB_URL=${env.web ?? ''}`)
    expect([portalApiAddress(), portalWebAddress(), portalHost()]).toEqual(expected)
  },
)
