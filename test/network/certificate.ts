// A self-signed certificate for `localhost`. Browsers warn about it, and tests accept it.
import { generateKeyPairSync, randomBytes, sign } from 'node:crypto';

const YEAR_MS = 31_557_600_000;
const [INTEGER, BITS, OID, UTF8, UTC_TIME, SEQUENCE, SET] = [0x02, 0x03, 0x06, 0x0c, 0x17, 0x30, 0x31] as const;

/** Encodes an element of DER: its type, its length and its content. */
function der(type: number, ...parts: readonly Uint8Array[]): Buffer {
  const content = Buffer.concat(parts);
  const digits = content.length.toString(16);
  // `Buffer.from` drops an incomplete hex byte, so the digits must be even: a length of 300 gives
  // `12c`, then `012c`.
  const size = Buffer.from(digits.padStart(digits.length + (digits.length % 2), '0'), 'hex');
  // From 128 on, a byte of 0x80 plus the count of length bytes comes first: 300 becomes 82 01 2c.
  return Buffer.concat([
    Buffer.from([type]),
    content.length < 128 ? size : Buffer.concat([Buffer.from([0x80 + size.length]), size]),
    content,
  ]);
}

const hex = (text: string): Buffer => Buffer.from(text, 'hex');
/**
 * Stands in the signed body and again beside the signature, and X.509 requires both to be equal.
 */
const ECDSA_SHA256 = der(SEQUENCE, der(OID, hex('2a8648ce3d040302')));
const COMMON_NAME = hex('550403');
const ALTERNATIVE_NAMES = hex('551d11');

export function makeCertificate(host = 'localhost'): { readonly key: string; readonly cert: string } {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const name = der(SEQUENCE, der(SET, der(SEQUENCE, der(OID, COMMON_NAME), der(UTF8, Buffer.from(host)))));
  // The year keeps two digits: 2031-02-03T04:05:06.789Z becomes `310203040506Z`.
  const time = (ms: number) =>
    der(UTC_TIME, Buffer.from(`${new Date(ms).toISOString().replace(/\D/g, '').slice(2, 14)}Z`));
  // 0x82 marks a DNS name, so `host` can't be an IP address.
  const names = der(SEQUENCE, der(0x82, Buffer.from(host)));
  const extension = der(SEQUENCE, der(OID, ALTERNATIVE_NAMES), der(0x04, names));
  // The order is fixed by X.509. Version 2 means v3, which extensions require, and the 1 before
  // the random bytes keeps the serial number positive.
  const body = der(
    SEQUENCE,
    der(0xa0, der(INTEGER, Buffer.from([2]))),
    der(INTEGER, Buffer.from([1]), randomBytes(8)),
    ECDSA_SHA256,
    name,
    der(SEQUENCE, time(Date.now() - YEAR_MS / 365), time(Date.now() + YEAR_MS)),
    name,
    publicKey.export({ type: 'spki', format: 'der' }),
    der(0xa3, der(SEQUENCE, extension)),
  );
  // The 0 says that the last byte has no unused bits.
  const signature = der(BITS, Buffer.from([0]), sign('sha256', body, privateKey));
  const text = der(SEQUENCE, body, ECDSA_SHA256, signature).toString('base64').replace(/.{64}/g, '$&\n');
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }) as string,
    cert: `-----BEGIN CERTIFICATE-----\n${text}\n-----END CERTIFICATE-----\n`,
  };
}
