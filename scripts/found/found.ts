// Creates a community for someone who has relays, a media server and web hosting: an owner, a first channel, an invite
// link, and the settings with which the site opens it.
import { parseArgs } from 'node:util';
import { createInterface } from 'node:readline/promises';
import { decode, nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey } from 'nostr-tools/pure';
import type { BuildConfigKey } from '#src/core/config/build-config.ts';
import { reasonOf } from '#src/core/reason-of.ts';

const HELP = `npm run found -- [--name NAME] [--relays wss://…,wss://…] [--media https://…] [--site https://…] [--key nsec1…]

Makes a community on these relays and prints the settings of its site. What is missing is asked for; without a key its
owner gets a new one.`;

const QUESTIONS = {
  name: 'What is the community called? ',
  relays: 'On which relays does it live? Addresses that begin with wss://, with commas between them: ',
  media: 'Where do its pictures and files lie? The address of a media server: ',
  site: 'Where will people open it? The address of the site: ',
} as const;

/**
 * Disables services that the site can configure later. If these settings were missing, the site would use the built-in
 * services. "none" is for settings in which an empty text also means the built-in service.
 */
const NO_SERVICES = {
  TAVRINE_AV_SERVERS: '',
  NOSTR_PUSH2_PUBKEY: 'none',
  NOSTR_PUSH2_RELAYS: 'none',
  SANDBOX_DOMAIN: 'none',
  SUPPORT_EMAIL: '',
  LINK_PREVIEW_ENDPOINT: '',
  SITE_ICONS: '',
  MEDIA_PROXY: '',
  KLIPY_API_KEY: '',
  GIFVERSE_ORIGIN: '',
  FONT_SERVICE: '',
  BITCOIN_EXPLORERS: '',
  NSITE_GATEWAY: 'none',
  GIT_INDEX_RELAY: '',
  REPOSITORY_VIEWER: '',
  NIP85_STATS_PUBKEY: '',
  DISCOVER_CURATION: '',
  BLOCKLIST_AUTHORS: '',
  BLOCKLIST_RELAYS: '',
  RELEASE_RELAYS: '',
} as const satisfies Partial<Record<BuildConfigKey, string>>;

type Answers = Record<keyof typeof QUESTIONS, string>;

export async function found(args: readonly string[]): Promise<void> {
  const text = { type: 'string' } as const;
  const { values } = parseArgs({
    args: [...args],
    options: { name: text, relays: text, media: text, site: text, key: text, help: { type: 'boolean' } },
  });
  if (values.help) {
    console.log(HELP);
    return;
  }
  const secretKey = values.key ? readKey(values.key) : generateSecretKey();
  const { media, name, relays, site } = await ask(values);
  const origin = webOrigin(site);
  webOrigin(media);
  const places = { RELAYS: relays, BLOSSOM_SERVERS: media, DEFAULT_AVATAR_SERVER: media, PUBLIC_WEB_ORIGIN: origin };
  // The app reads its settings when its modules are loaded.
  Object.assign(globalThis, { ENV: places });
  const { foundCommunity } = await import('./found-community.ts');
  const made = await foundCommunity({ name, relays: relays.split(','), origin, secretKey });
  const missingAvatars = await tryAvatars(media, secretKey);
  const settings = {
    ...places,
    OSTREL_COMMUNITY_ID: made.communityId,
    MAIN_CHANNEL_ID: made.channelId,
    OSTREL_APPLY: '',
    OSTREL_INVITE_URL: made.inviteUrl,
    ...NO_SERVICES,
  };
  console.log(`
The community "${name}" is there.
${values.key ? '' : `\nIts owner signs in with this key. Whoever has it owns the community, and nobody can bring it back:\n\n  ${nsecEncode(secretKey)}\n`}
Serve this as /env.js of the site:

globalThis.ENV = ${JSON.stringify(settings, undefined, 2)};

Anybody who opens the site with these settings joins the community and reads its history.
README.md says how people apply instead ("Closing the door"), and what the empty settings are for ("Services").
${missingAvatars}`);
}

/** The community works without them, so a failure is only reported. */
async function tryAvatars(media: string, secretKey: Uint8Array): Promise<string> {
  const { uploadAvatars } = await import('./upload-avatars.ts');
  try {
    await uploadAvatars(media, secretKey);
    return '';
  } catch (error) {
    const [reason] = error instanceof AggregateError ? error.errors : [error];
    return `
The media server didn't take the pictures that new accounts choose from (${reasonOf(reason)}).
Upload the files in src/onboarding/signup/avatars/ yourself, or newcomers see grey circles.
`;
  }
}

/** Without "https://", a host name would be misinterpreted, and all links based on it would be broken. */
function webOrigin(address: string): string {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  if (!url || !/^https?:$/.test(url.protocol)) throw new Error(`"${address}" has to begin with https://.`);
  return url.origin;
}

function readKey(text: string): Uint8Array {
  const decoded = decode(text.trim());
  if (decoded.type !== 'nsec') throw new Error('--key takes a secret key, which begins with nsec1.');
  return decoded.data;
}

async function ask(given: Partial<Answers>): Promise<Answers> {
  const answers: Partial<Answers> = { ...given };
  const missing = (Object.keys(QUESTIONS) as (keyof Answers)[]).filter((name) => !given[name]?.trim());
  if (missing.length > 0 && !process.stdin.isTTY) throw new Error(`Missing: --${missing.join(', --')}\n\n${HELP}`);
  const terminal = missing.length > 0 && createInterface({ input: process.stdin, output: process.stdout });
  for (const name of missing) {
    while (!answers[name]?.trim()) answers[name] = terminal ? await terminal.question(QUESTIONS[name]) : '';
  }
  if (terminal) terminal.close();
  return answers as Answers;
}
