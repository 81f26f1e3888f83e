import { expect, test } from 'vitest'
import { parseXtreamGetPhpUrl } from './xtream_address.ts'

const login = { host: 'http://host:8080', username: 'me', password: 'a b' }

test.each([
  [' http://host:8080/panel/GET.php?username=me&password=a+b&type=m3u ', login],
  ['http://host:8080/get.php?username=me&password=a%20b', login],
  ['http://host:8080/get.php?username=me&password=100%', null],
  ['http://host:8080/get.php?username=me&password=', null],
  ['http://host:8080/list.m3u?username=me&password=x', null],
  ['ftp://host:8080/get.php?username=me&password=x', null],
])('the login in %s', (address, expected) => {
  expect(parseXtreamGetPhpUrl(address)).toEqual(expected)
})
