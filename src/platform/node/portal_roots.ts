import { X509Certificate } from 'node:crypto'
import { getCACertificates } from 'node:tls'

/** The authorities that may sign for the portal, from the certificates that Node ships: never from the machine's own. */
export function portalRoots(): string[] {
  return getCACertificates('bundled').filter((certificate) =>
    authorities.some((name) => new X509Certificate(certificate).subject.split('\n').includes(`CN=${name}`)),
  )
}

const authorities = [
  'ISRG Root X1',
  'ISRG Root YE',
  'ISRG Root YR',
  'GTS Root R1',
  'GTS Root R2',
  'GTS Root R3',
  'GTS Root R4',
]
