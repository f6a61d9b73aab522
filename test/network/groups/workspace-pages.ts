// What a workspace serves over HTTP: its terms, its invites, and pictures that only members can open.
import { createHash, randomUUID } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { tagValue } from '#src/core/nostr/tags.ts';
import { isRecord } from '#src/core/shapes.ts';
import { parseAuthorization } from '../media-server.ts';
import { hasValidSignature } from '../relay-frames.ts';
import { openProof } from '../../../scripts/voice/voice-broker.ts';
import { nowSecs } from './group-rules.ts';
import type { WorkspaceRules } from './workspace-rules.ts';

/**
 * Answers a workspace's HTTP requests from a table keyed by method and path, with a separate route
 * for pictures, which are stored under the SHA-256 of their bytes. If there are terms, an invited
 * user first trades the code for a receipt and then claims the invite in a signed request, which
 * admits the signer through the shared rules object. Handlers report failure by throwing, and one
 * sender turns results and errors into responses. Pictures and receipts are held in memory.
 */
class Refusal extends Error {
  readonly status: number;
  constructor(status: number, reason: string) {
    super(reason);
    this.status = status;
  }
}

interface WorkspacePages {
  /**
   * False means that no route matched and the response is untouched, so the caller still has to
   * answer. True means that an answer follows later, not that it was already sent.
   */
  readonly answer: (request: IncomingMessage, response: ServerResponse) => boolean;
  /** Returns the URL. */
  readonly putPicture: (bytes: Uint8Array) => string;
}

const AUTHORIZATION_KIND = 24_242;

export function makeWorkspacePages(rules: WorkspaceRules, url: string): WorkspacePages {
  const pictures = new Map<string, Uint8Array>();
  /** Receipts for accepted terms, with the invite code for which each was issued. */
  const receipts = new Map<string, string>();

  // Handlers read `rules.policy` when a request arrives, so terms that are set or replaced later
  // take effect at once.
  const pages: Readonly<Record<string, (request: IncomingMessage) => unknown>> = {
    'GET /api/join-policy': () => ({ policy: rules.policy ?? null }),
    'GET /api/join-policy/terms': () => rules.policy?.terms_markdown ?? '',
    'GET /api/join-policy/privacy': () => rules.policy?.privacy_markdown ?? '',
    async 'POST /api/invites/accept-policy'(request) {
      const { age_confirmed, code, policy_version } = parse(await buffer(request));
      checkCode(code);
      if (policy_version !== rules.policy?.version) throw new Refusal(409, 'The terms have changed meanwhile.');
      if (rules.policy?.age_attestation_required && age_confirmed !== true) {
        throw new Refusal(403, 'You have to be old enough.');
      }
      const receipt = randomUUID();
      // Ties the receipt to this code: agreeing with one code doesn't help to claim another.
      receipts.set(receipt, String(code));
      return { receipt };
    },
    async 'POST /api/invites/claim'(request) {
      // A request's body can be read once, so its bytes are kept: first the signature check hashes
      // them, then they are parsed.
      const body = await buffer(request);
      const pubkey = whoAsks(request, body);
      const { code, policy_receipt } = parse(body);
      checkCode(code);
      if (rules.policy && receipts.get(String(policy_receipt)) !== code) {
        throw new Refusal(403, 'Please agree to the terms first.');
      }
      // Claiming again as a member succeeds, but skips `admit`, which would post the join notices
      // a second time.
      if (!rules.groups.people.has(pubkey)) rules.admit(pubkey);
      return { status: 'joined' };
    },
    async 'POST /api/invites'(request) {
      // Nothing in the body is used, but the signature covers its hash, so it has to be read.
      const pubkey = whoAsks(request, await buffer(request));
      if (!rules.groups.people.has(pubkey)) throw new Refusal(403, 'Only members can ask people in.');
      return { code: rules.makeCode() };
    },
  };

  function checkCode(code: unknown): void {
    if (!rules.codes.has(String(code))) throw new Refusal(404, 'This invite no longer works. Ask for a new one.');
  }

  /** The public key of the user who signed this request. Throws if the signature doesn't match it. */
  function whoAsks({ headers, method, url: path }: IncomingMessage, body: Buffer): string {
    const proof = openProof(headers.authorization, 'Nostr', `${url}${path}`, method);
    // Compares the body with the hash in the `payload` tag. An empty body needs the tag as well,
    // since a missing tag equals no digest.
    const isWhole = proof && tagValue(proof.tags, 'payload') === createHash('sha256').update(body).digest('hex');
    if (!isWhole) throw new Refusal(401, 'Please sign the request.');
    return proof.pubkey;
  }

  function showPicture({ headers }: IncomingMessage, hash: string): Uint8Array {
    const proof = parseAuthorization(headers.authorization);
    // This proof names the server and an expiry, not a file, so one header works for several
    // pictures until it expires. A missing expiry becomes NaN, which fails the comparison.
    const isMeant =
      proof?.kind === AUTHORIZATION_KIND &&
      tagValue(proof.tags, 't') === 'get' &&
      tagValue(proof.tags, 'server') === new URL(url).host &&
      Number(tagValue(proof.tags, 'expiration')) > nowSecs();
    if (!isMeant || !hasValidSignature(proof)) throw new Refusal(401, 'Please sign the request.');
    // Checked before the lookup, so outsiders get 403 whether or not the picture exists.
    if (!rules.groups.people.has(proof.pubkey)) throw new Refusal(403, 'Only members see this.');
    const picture = pictures.get(hash);
    if (!picture) throw new Refusal(404, 'There is no such file.');
    return picture;
  }

  async function send(page: unknown, response: ServerResponse): Promise<void> {
    try {
      const answer = await page;
      const [type, body] =
        answer instanceof Uint8Array
          ? ['image/png', answer]
          : typeof answer === 'string'
            ? ['text/plain; charset=utf-8', answer]
            : ['application/json', JSON.stringify(answer)];
      response.setHeader('Content-Type', type).end(body);
    } catch (error) {
      response.setHeader('Content-Type', 'application/json');
      const reason = error instanceof Error ? error.message : 'failed';
      // Errors that aren't a `Refusal`, such as malformed JSON in `parse`, become a 400.
      response.writeHead(error instanceof Refusal ? error.status : 400).end(JSON.stringify({ error: reason }));
    }
  }

  return {
    answer(request, response) {
      const path = request.url ?? '/';
      const hash = /^\/media\/([0-9a-f]{64})\.png$/.exec(path)?.[1];
      const page = hash ? (asking: IncomingMessage) => showPicture(asking, hash) : pages[`${request.method} ${path}`];
      if (!page) return false;
      // Called in a promise, so that synchronous errors are handled like rejections.
      void send(
        Promise.resolve(request).then((asking) => page(asking)),
        response,
      );
      return true;
    },
    putPicture(bytes) {
      const hash = createHash('sha256').update(bytes).digest('hex');
      // Equal bytes share one entry and one URL. The array isn't copied, so changing it later
      // would change what is served under the old hash.
      pictures.set(hash, bytes);
      return `${url}/media/${hash}.png`;
    },
  };
}

function parse(body: Buffer): Record<string, unknown> {
  const value: unknown = JSON.parse(body.toString());
  // With an empty object, handlers see missing fields and can refuse them, instead of failing
  // while they destructure.
  return isRecord(value) ? value : {};
}
