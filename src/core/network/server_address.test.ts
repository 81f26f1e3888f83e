import { expect, test } from 'vitest'
import { serverOf, storedServer } from './server_address.ts'

test.each([
  ['https://host', 'https://host'],
  ['  http://host:8080/c/ ', 'http://host:8080'],
  ['http://host:8080/get.php?username=me&password=x#end', 'http://host:8080'],
  ['HTTP://me:x@HOST', 'http://host'],
  ['http://[::1]:8080/c', 'http://[::1]:8080'],
  ['', null],
  ['host:8080', null],
  ['ftp://host', null],
  ['http:host', null],
  ['http://', null],
  ['http:///host', null],
  ['http://host:port', null],
])('the server of "%s" is %s', (address, server) => {
  expect(serverOf(address)).toBe(server)
})

test.each([
  ['provider.tv:8080', 'http://provider.tv:8080'],
  [' provider.tv/c/ ', 'http://provider.tv'],
  ['https://provider.tv:8080/', 'https://provider.tv:8080'],
  ['ftp://provider.tv', 'ftp://provider.tv'],
  ['', ''],
])('"%s" from elsewhere is the server %s', (address, server) => {
  expect(storedServer(address)).toBe(server)
})
