// Every message is tokenized before it is rendered. The app also finds mentions, events, invites and payments, and
// misleading links. The library handles only Markdown.
import { Lexer } from 'marked';
import { build } from 'vite';

const MESSAGES = [
  'good morning everyone!',
  'lol',
  'I think we should **ship it** today, who is in?',
  'see you at 10:30 😀',
  'that was *great*, thanks',
  'have a look at https://docs.example.org/guide/start?page=2#top, it helped me',
  'thanks nostr:npub10elfcs4fr0l0r8af98jlmgdh9c8tcxjvz9qkw038js35mp4dma8qzvjptg for the review!',
  'try `npm run build` first and then:\n```sh\nnpm start\n```\nworks for me',
  '## Plan\n- write tests\n- fix the *scroll* bug\n- release 1.2\n\n> was it not done before?\nno, see [the notes](https://notes.example.org/a)',
  `So I spent the whole evening reading through the old threads, and most of it still holds. We agreed on small steps, on
one person for each topic and on writing things down. What we never settled is who decides when two people disagree.

My proposal: the one who does the work decides, the others may veto once. What do you think?`,
];
const ROUNDS = 1000;

/** Each text is new, so none comes from the cache. */
const texts = Array.from({ length: ROUNDS }, (_, round) => MESSAGES.map((text) => `${text} ${round}`)).flat();

const { readMessage } = await importBundled();

/**
 * Bundles the code into one file, as the app and the library are published. Calls between the runner's modules are
 * slow.
 */
async function importBundled(): Promise<typeof import('../read-message.ts')> {
  const result = await build({
    configFile: false,
    logLevel: 'error',
    build: { write: false, target: 'esnext', lib: { entry: 'test/bench/read-message.ts', formats: ['es'] } },
  });
  const chunks = [result].flat().flatMap((each) => ('output' in each ? each.output : []));
  const entry = chunks.find((chunk) => chunk.type === 'chunk' && chunk.isEntry);
  const code = entry?.type === 'chunk' ? entry.code : '';
  return import(/* @vite-ignore */ `data:text/javascript;base64,${Buffer.from(code).toString('base64')}`);
}

export default {
  name: `read ${texts.length} messages`,
  peer: 'marked',
  atLeast: 1,

  ours(): void {
    for (const text of texts) readMessage(text);
  },

  theirs(): void {
    for (const text of texts) Lexer.lex(text, { gfm: true, breaks: true });
  },
};
