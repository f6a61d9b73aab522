// Builds and test runs of repositories, as reported by CI services. Anybody can publish them, so the UI names their
// author.
import { compareTexts } from '#src/core/compare-texts.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { GIT_CI_KINDS } from '#src/core/nostr/git-kinds.ts';
import { findAttachedRepository, trimmedTag } from '#src/core/nostr/git-tickets.ts';
import { parseRepositoryAddress, type RepositoryAddress } from '#src/core/nostr/repository-address.ts';
import { groupBy } from '#src/core/group-by.ts';
import { sanitizeUrl } from '#src/core/urls/sanitize-url.ts';

const [JOB_RESULT_KIND, RUN_KIND, RUNNING_KIND] = GIT_CI_KINDS;

const CONCLUSIONS = ['success', 'failure', 'neutral', 'cancelled', 'skipped', 'timed_out', 'startup_failure'] as const;
type Conclusion = (typeof CONCLUSIONS)[number];
export type CiOutcome = Conclusion | 'queued' | 'in_progress';
const FAILING: readonly CiOutcome[] = ['failure', 'timed_out', 'startup_failure'];
const RUNNING: readonly CiOutcome[] = ['in_progress', 'queued'];

export interface CiJobResult {
  readonly id: string;
  readonly job: string;
  readonly name: string | undefined;
  /** The URL of the complete log. */
  readonly logs: string | undefined;
  readonly content: string;
}

export interface CiJob {
  readonly job: string;
  readonly eventId: string;
  readonly result?: CiJobResult | undefined;
}

export interface CiRun {
  readonly event: Rumor;
  readonly id: string;
  readonly author: string;
  readonly repositoryAddresses: readonly RepositoryAddress[];
  readonly status: 'queued' | 'in_progress' | 'concluded';
  readonly conclusion: Conclusion | undefined;
  readonly commit: string | undefined;
  readonly workflow: string | undefined;
  readonly jobs: readonly CiJob[];
  /** Unix seconds. */
  readonly createdAt: number;
}

/** All runs of one workflow, newest first. */
export interface CiWorkflowGroup {
  readonly name: string;
  readonly runs: readonly CiRun[];
  readonly latest: CiRun;
}

function parseCiJobResult({ content, id, kind, tags }: Rumor): CiJobResult | undefined {
  const job = trimmedTag(tags, 'job');
  if (kind !== JOB_RESULT_KIND || !job) return undefined;
  return { id, job, name: trimmedTag(tags, 'name'), logs: sanitizeUrl(trimmedTag(tags, 'logs')), content };
}

function parseCiRun(event: Rumor): CiRun | undefined {
  const { created_at: createdAt, id, kind, pubkey: author, tags } = event;
  if (kind !== RUN_KIND && kind !== RUNNING_KIND) return undefined;
  const addresses = tags.flatMap(([name, coordinate]) =>
    name === 'a' ? (parseRepositoryAddress(coordinate) ?? []) : [],
  );
  if (addresses.length === 0) return undefined;
  const status = trimmedTag(tags, 'status');
  const jobs = tags.flatMap(([name, eventId, , , job]): CiJob[] =>
    name === 'q' && eventId ? [{ job: job?.trim() || eventId, eventId }] : [],
  );
  return {
    event,
    id,
    author,
    repositoryAddresses: firstOfEach(addresses, ({ coordinate }) => coordinate),
    status: kind === RUN_KIND ? 'concluded' : status === 'queued' || status === 'concluded' ? status : 'in_progress',
    conclusion: CONCLUSIONS.find((known) => known === trimmedTag(tags, 'conclusion')),
    commit: trimmedTag(tags, 'c'),
    workflow: trimmedTag(tags, 'w'),
    jobs: firstOfEach(jobs, ({ job }) => job),
    createdAt,
  };
}

/** The repository to which a CI event belongs, if it is one of `attached`. */
export function ciEventRepository(
  event: Rumor,
  attached: { has: (coordinate: string) => boolean },
): RepositoryAddress | undefined {
  if (!GIT_CI_KINDS.some((kind) => kind === event.kind)) return undefined;
  const repositoryAddresses = event.tags.flatMap(([name, coordinate]) =>
    name === 'a' ? (parseRepositoryAddress(coordinate) ?? []) : [],
  );
  return findAttachedRepository({ repositoryAddresses }, attached);
}

/** Runs without duplicates, with the results of their jobs. Newest first. */
export function collectCiRuns(events: readonly Rumor[]): readonly CiRun[] {
  const results = new Map(
    events.flatMap((event) => parseCiJobResult(event) ?? []).map((result) => [result.id, result]),
  );
  const runs = new Map<string, CiRun>();
  for (const event of events) {
    const run = parseCiRun(event);
    if (!run) continue;
    const key = [run.author, run.commit, run.workflow].join('\0');
    const known = runs.get(key);
    if (!known || isPreferred(run, known)) runs.set(key, run);
  }
  return [...runs.values()]
    .map((run) => ({ ...run, jobs: run.jobs.map((job) => ({ ...job, result: results.get(job.eventId) })) }))
    .toSorted(newestFirst);
}

/** The final result of a run replaces any progress report, whichever arrived later. */
const isPreferred = (run: CiRun, known: CiRun): boolean =>
  (run.event.kind === RUN_KIND) === (known.event.kind === RUN_KIND)
    ? newestFirst(run, known) < 0
    : run.event.kind === RUN_KIND;

const newestFirst = (a: CiRun, b: CiRun): number => b.createdAt - a.createdAt || compareTexts(a.id, b.id);

export const ciWorkflowName = ({ workflow = '' }: CiRun): string =>
  (workflow.split('/').at(-1) ?? '').replace(/\.ya?ml$/i, '') || 'workflow';

export const ciRunOutcome = ({ conclusion = 'neutral', status }: CiRun): CiOutcome =>
  status === 'concluded' ? conclusion : status;

export const groupCiRunsByWorkflow = (runs: readonly CiRun[]): readonly CiWorkflowGroup[] =>
  [...groupBy(runs.toSorted(newestFirst), ciWorkflowName)].flatMap(([name, group]) =>
    group[0] ? { name, runs: group, latest: group[0] } : [],
  );

/** The combined state of all workflows. */
export function ciOverallOutcome(groups: readonly CiWorkflowGroup[]): CiOutcome {
  const outcomes = groups.map(({ latest }) => ciRunOutcome(latest));
  if (outcomes.some((outcome) => FAILING.includes(outcome))) return 'failure';
  if (outcomes.some((outcome) => RUNNING.includes(outcome))) return 'in_progress';
  return outcomes.find((outcome) => outcome === 'success') ?? outcomes[0] ?? 'neutral';
}

/** Counts the workflows whose latest run has failed, is running or has passed. */
export function ciSummary(groups: readonly CiWorkflowGroup[]) {
  const outcomes = groups.map(({ latest }) => ciRunOutcome(latest));
  const count = (wanted: readonly CiOutcome[]) => outcomes.filter((outcome) => wanted.includes(outcome)).length;
  return { failing: count(FAILING), running: count(RUNNING), passing: count(['success']) };
}

function firstOfEach<Item>(items: readonly Item[], keyOf: (item: Item) => string): readonly Item[] {
  const seen = new Set<string>();
  return items.filter((item) => !seen.has(keyOf(item)) && seen.add(keyOf(item)));
}
