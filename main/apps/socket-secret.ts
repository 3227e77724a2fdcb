import { randomBytes } from 'node:crypto'
import { sha256 } from '../../platform/sha256'

/**
 * Every user of this computer can open a loopback port and name any origin. Our own side of a socket shows this as its
 * subprotocol: a browser can set no other header, and an address would be quoted in error texts.
 */
export class SocketSecret {
  readonly text = randomBytes(24).toString('hex')

  /** By hashes, so that the time taken tells nothing. */
  matches(shown = ''): boolean {
    return sha256(shown) === sha256(this.text)
  }
}
