import { hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { parseAuthorityTag } from '../authority.ts';
import { CONTROL_EDITION_KIND, PLAIN_SEAL_KIND } from '../kinds.ts';
import { parseHexId } from '../roster/content-values.ts';
import type { ControlEdition, PlainRumor } from '../types.ts';
import { boundEditionHash, editionHash } from './edition-hash.ts';

export type EditionErrorCode = 'bad-field' | 'missing-field';

/** The message is the name of the invalid field. */
class EditionError extends Error {
  override readonly name = 'EditionError';
  readonly code: EditionErrorCode;

  constructor(code: EditionErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

/** Versions start at 1. The maximum length leaves room for the versions that follow. */
const VERSION = /^[1-9]\d{0,20}$/;

const TAG_NAMES = ['vsk', 'eid', 'ev', 'ep', 'vac', 'eh', 'eb'] as const;

/** Decodes an opened control rumor. The fold decides whether its author was allowed to write it. */
export function decodeControlEdition(opened: PlainRumor): ControlEdition {
  const { author, content, createdAt, kind, rumorId, sealKind, tags } = opened;
  if (kind !== CONTROL_EDITION_KIND) throw new EditionError('bad-field', 'kind');
  if (sealKind !== undefined && sealKind !== PLAIN_SEAL_KIND) throw new EditionError('bad-field', 'seal-kind');
  for (const name of TAG_NAMES) {
    if (tags.filter((tag) => tag[0] === name).length > 1) throw new EditionError('bad-field', `duplicate tag: ${name}`);
  }
  const valueOf = (name: (typeof TAG_NAMES)[number]): string | undefined => tags.find((tag) => tag[0] === name)?.[1];
  const idOf = (name: 'eid' | 'ep' | 'eb'): Uint8Array => {
    const id = parseHexId(valueOf(name));
    if (!id) throw new EditionError('bad-field', name);
    return hexToBytes(id);
  };

  const vsk = valueOf('vsk');
  if (vsk === undefined) throw new EditionError('missing-field', 'vsk');
  const entityId = idOf('eid');
  const version = valueOf('ev');
  if (version === undefined) throw new EditionError('missing-field', 'ev');
  if (!VERSION.test(version)) throw new EditionError('bad-field', 'ev');
  const prevHash = valueOf('ep') === undefined ? undefined : idOf('ep');
  const hashVersion = valueOf('eh');
  if (hashVersion !== undefined && hashVersion !== '2') throw new EditionError('bad-field', 'eh');
  if (hashVersion !== undefined && valueOf('eb') === undefined) throw new EditionError('missing-field', 'eb');
  const binding = hashVersion === undefined ? undefined : idOf('eb');

  const bytes = utf8ToBytes(content);
  const authority = parseAuthorityTag(tags);
  return {
    author,
    vsk,
    entityId,
    version: BigInt(version),
    ...(prevHash && { prevHash }),
    content,
    selfHash: binding
      ? boundEditionHash(entityId, version, prevHash, bytes, hexToBytes(author))
      : editionHash(entityId, version, prevHash, bytes),
    ...(binding && { binding }),
    createdAt,
    rumorId: hexToBytes(rumorId),
    ...(authority && { authority }),
    opened,
  };
}
