// Two repositories of the members, with their issues and patches. These events are public, and the app itself can't
// create all of them.
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { memberNamed, type Member, type MemberName } from './seed-members.ts';

/**
 * In seconds, like `created_at`, so that offsets can be subtracted from `nowSecs` directly.
 */
const HOUR = 3_600;
const DAY = 24 * HOUR;
/** More than a relay returns for one request. */
const MANY_TICKETS = 300;

/**
 * `owner` is the name of a member, not a key. `coordinateOf` and `announce` both look the member
 * up by it.
 */
export const STATION = { owner: 'owner', identifier: 'rooftop-station' } as const;
export const FIRMWARE = { owner: 'bob', identifier: 'kettle-firmware' } as const;

interface SeedRepository {
  readonly owner: MemberName;
  readonly identifier: string;
}

/**
 * Tickets, jobs and runs point to a repository by this text. Its three parts must stay equal to
 * the kind, the signer and the `d` tag in `announce`, or nothing finds its repository. For
 * `FIRMWARE` it is `30617:`, Bob's public key and `:kettle-firmware`.
 */
export const coordinateOf = ({ identifier, owner }: SeedRepository): string =>
  `30617:${memberNamed(owner).pubkey}:${identifier}`;

interface Places {
  readonly relay: string;
  readonly logs: string;
}

/**
 * Only signs events and returns them; adding them to a relay is up to the caller. `logs` must not
 * end with a slash, because `/endless.log` is appended.
 */
export function seedRepositories({ logs, relay }: Places) {
  const nowSecs = Math.floor(Date.now() / 1000);
  const [owner, alice] = [memberNamed('owner'), memberNamed('alice')];
  // Signs as the repository's owner, whose key is part of the coordinate. At 60 days,
  // announcements are older than every ticket here; the oldest, from `makeManyTickets`, are 40
  // days old.
  const announce = (of: SeedRepository, name: string, description: string, maintainers: readonly Member[]) =>
    memberNamed(of.owner).sign({
      kind: 30_617,
      created_at: nowSecs - 60 * DAY,
      content: '',
      tags: [
        ['d', of.identifier],
        ['name', name],
        ['description', description],
        ['relays', relay],
        ['clone', `https://git.example/${of.identifier}.git`],
        ['web', `https://git.example/${of.identifier}`],
        ['maintainers', ...maintainers.map(({ pubkey }) => pubkey)],
      ],
    });
  const announcements = [
    announce(STATION, 'Rooftop station', 'Everything that runs on the mast.', [alice]),
    announce(FIRMWARE, 'Kettle firmware', 'Tells the wind by the sound of boiling water.', []),
  ];

  // Kept in a variable because both comments below need its id, which exists only after signing.
  const lag = openTicket(memberNamed('lin'), STATION, {
    subject: 'The wind reading lags behind',
    content: 'By about **ten seconds**, and more when it rains.\n\n- seen on both sensors\n- gone after a restart',
    labels: ['bug', 'sensors'],
    createdAt: nowSecs - 3 * DAY,
  });
  // The last argument replaces the default kind of `openTicket`, which makes this a patch.
  const filter = openTicket(
    alice,
    STATION,
    {
      subject: 'Average over five readings',
      content: 'Takes the jumps out of the wind.',
      labels: ['sensors'],
      createdAt: nowSecs - 2 * DAY,
    },
    1_618,
  );
  const docs = openTicket(memberNamed('jules'), STATION, {
    subject: 'Say how to reach the mast in winter',
    content: '',
    labels: ['documentation'],
    createdAt: nowSecs - 20 * DAY,
  });
  // Must be signed before the run, which quotes its id.
  const result = writeJob(owner, STATION, `${logs}/endless.log`, nowSecs - DAY);
  return {
    announcements,
    activity: [
      lag,
      filter,
      docs,
      comment(memberNamed('tomas'), lag, 'It is the filter. I fix what I broke last week.', nowSecs - 2 * DAY),
      comment(memberNamed('lin'), lag, 'Thank you!', nowSecs - DAY),
      setStatus(owner, docs, 1_632, nowSecs - 10 * DAY),
      result,
      writeRun(owner, STATION, { conclusion: 'failure', results: [result], createdAt: nowSecs - DAY }),
    ],
  };
}

/** A generator, because signing takes a moment for each. */
export function* makeManyTickets(repository: SeedRepository = FIRMWARE): Generator<NostrEvent> {
  // The tickets are an hour apart, so the last is 299 hours, about 12.5 days, younger than the
  // first. All dates differ, and none is in the future.
  const firstSecs = Math.floor(Date.now() / 1000) - 40 * DAY;
  for (let index = 0; index < MANY_TICKETS; index++) {
    yield openTicket(memberNamed('bob'), repository, {
      subject: `Whistle ${index + 1} is out of tune`,
      content: 'Sounds like rain.',
      labels: [index % 2 === 0 ? 'sound' : 'steam'],
      createdAt: firstSecs + index * HOUR,
    });
  }
}

interface TicketText {
  readonly subject: string;
  readonly content: string;
  readonly labels: readonly string[];
  readonly createdAt: number;
}

/** Signs an issue, or a patch if `kind` says so. */
export const openTicket = (
  author: Member,
  repository: SeedRepository,
  { content, createdAt, labels, subject }: TicketText,
  kind = 1_621,
): NostrEvent =>
  author.sign({
    kind,
    created_at: createdAt,
    content,
    tags: [['a', coordinateOf(repository)], ['subject', subject], ...labels.map((label) => ['t', label])],
  });

/**
 * Upper-case tags name the root of a discussion, lower-case ones the parent. Both are the ticket
 * here, so a comment answers the ticket itself and never another comment.
 */
const comment = (author: Member, ticket: NostrEvent, content: string, createdAt: number): NostrEvent =>
  author.sign({
    kind: 1_111,
    created_at: createdAt,
    content,
    tags: [
      ['E', ticket.id, '', ticket.pubkey],
      ['K', String(ticket.kind)],
      ['P', ticket.pubkey],
      ['e', ticket.id, '', ticket.pubkey],
      ['k', String(ticket.kind)],
      ['p', ticket.pubkey],
    ],
  });

/**
 * The status is the event's kind; the content stays empty. It refers to the ticket by id alone,
 * without the repository's coordinate.
 */
const setStatus = (author: Member, ticket: NostrEvent, kind: number, createdAt: number): NostrEvent =>
  author.sign({ kind, created_at: createdAt, content: '', tags: [['e', ticket.id, '', 'root']] });

/**
 * The conclusion is fixed, so this can only describe a failed job.
 */
export const writeJob = (author: Member, of: SeedRepository, log: string, createdAt: number): NostrEvent =>
  author.sign({
    kind: 9_841,
    created_at: createdAt,
    content: '',
    tags: [
      ['a', coordinateOf(of)],
      ['job', 'checks'],
      ['name', 'Checks'],
      ['conclusion', 'failure'],
      ['logs', log],
    ],
  });

interface RunResult {
  readonly conclusion: string;
  readonly results: readonly NostrEvent[];
  readonly createdAt: number;
}

/**
 * The conclusion isn't derived from `results`, so callers must pass one that fits them. Commit and
 * workflow are the same for every run.
 */
export const writeRun = (
  author: Member,
  of: SeedRepository,
  { conclusion, createdAt, results }: RunResult,
): NostrEvent =>
  author.sign({
    kind: 9_842,
    created_at: createdAt,
    content: '',
    tags: [
      ['a', coordinateOf(of)],
      ['c', '4f2a91c0d7e8'],
      ['w', '.workflows/test.yml'],
      ['conclusion', conclusion],
      ...results.map(({ id }) => ['q', id, '', 'builder', 'checks']),
    ],
  });
