// Ecash in a message (Cashu NUT-00): anyone who has the text can redeem it at the issuing mint.
import { base64ToBytes } from '#src/core/base64.ts';
import { withoutTrailing } from '#src/core/without-trailing.ts';
import { decodeCbor } from './decode-cbor.ts';

export interface CashuTokenInfo {
  readonly version: 3 | 4;
  /** The sum of all proofs, in the token's unit. */
  readonly amount: number;
  readonly unit: string;
  /** Empty if the token doesn't name a mint. */
  readonly mint: string;
  readonly memo?: string;
  /** The number of proofs with a valid amount. */
  readonly proofs: number;
  readonly secrets: readonly string[];
}

const utf8 = new TextDecoder();

type Fields = Readonly<Record<string, unknown>>;

export function parseCashuToken(text: string): CashuTokenInfo | undefined {
  const [, version, payload = ''] = /^cashu([AB])(.+)$/s.exec(stripCashuScheme(text)) ?? [];
  const bytes = version && decodeBase64Url(payload);
  if (!bytes) return undefined;
  try {
    return version === 'A' ? readVersion3(bytes) : readVersion4(bytes);
  } catch {
    return undefined; // Neither JSON nor CBOR: the text isn't a token.
  }
}

export const stripCashuScheme = (text: string): string => text.replace(/^cashu:/, '');

/** Accepts both alphabets, with or without padding. */
function decodeBase64Url(text: string): Uint8Array | undefined {
  try {
    return base64ToBytes(withoutTrailing(text, '=').replace(/-/g, '+').replace(/_/g, '/'));
  } catch {
    return undefined;
  }
}

const isPlainObject = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value) && !(value instanceof Uint8Array);

/** Sums up a list of proofs, skipping invalid entries. */
function sumProofs(
  list: unknown,
  amountField: string,
  secretField: string,
): { readonly amount: number; readonly count: number; readonly secrets: string[] } {
  const proofs = listOf(list).filter(isPlainObject);
  const amounts = proofs.map((proof) => proof[amountField]).filter(isAmount);
  const secrets = proofs.map((proof) => textOf(proof[secretField])).filter(Boolean);
  return { amount: amounts.reduce((sum, amount) => sum + amount, 0), count: amounts.length, secrets };
}

function readVersion3(bytes: Uint8Array): CashuTokenInfo | undefined {
  const root: unknown = JSON.parse(utf8.decode(bytes));
  if (!isPlainObject(root) || !Array.isArray(root.token)) return undefined;
  const entries = root.token.filter(isPlainObject);
  const proofs = entries.flatMap((entry) => listOf(entry.proofs));
  const mint = entries.map((entry) => textOf(entry.mint)).find(Boolean);
  return describe(3, sumProofs(proofs, 'amount', 'secret'), mint, root.unit, root.memo);
}

function readVersion4(bytes: Uint8Array): CashuTokenInfo | undefined {
  const root = decodeCbor(bytes);
  if (!isPlainObject(root) || !Array.isArray(root.t)) return undefined;
  const proofs = root.t.filter(isPlainObject).flatMap((entry) => listOf(entry.p));
  return describe(4, sumProofs(proofs, 'a', 's'), root.m, root.u, root.d);
}

function describe(
  version: 3 | 4,
  { amount, count, secrets }: ReturnType<typeof sumProofs>,
  mint: unknown,
  unit: unknown,
  memo: unknown,
): CashuTokenInfo | undefined {
  if (count === 0) return undefined;
  return {
    version,
    amount,
    unit: textOf(unit) || 'sat',
    mint: textOf(mint),
    memo: textOf(memo) || undefined,
    proofs: count,
    secrets,
  };
}

const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

const isAmount = (value: unknown): value is number => Number.isFinite(value) && Number(value) >= 0;
