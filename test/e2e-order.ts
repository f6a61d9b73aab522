import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';

/**
 * The order for a run that may end before all files have run: first the files that the last commit changes, then the
 * others in an order that depends on the commit, so that each file runs every few commits.
 */
export function orderForCommit<Item>(items: readonly Item[], pathOf: (item: Item) => string): Item[] {
  const commit = git('rev-parse', 'HEAD');
  const changed = git('diff', '--name-only', 'HEAD^', 'HEAD').split('\n').filter(Boolean);
  const rank = (item: Item) => {
    const path = pathOf(item);
    const isChanged = changed.some((file) => path.endsWith(`/${file}`));
    return `${isChanged ? 0 : 1}${createHash('sha256').update(`${commit} ${path}`).digest('hex')}`;
  };
  return items
    .map((item) => ({ item, rank: rank(item) }))
    .toSorted((a, b) => (a.rank < b.rank ? -1 : 1))
    .map(({ item }) => item);
}

/** Empty if there is no repository or no earlier commit. */
function git(...args: readonly string[]): string {
  try {
    return execFileSync('git', args, { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] }).trim();
  } catch {
    return '';
  }
}
