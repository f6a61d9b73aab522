import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { CommunityReport } from './load-community-reports.ts';

/** Per reporter. Further reports by the same person follow after those of everybody else. */
const FIRST_REPORTS = 10;

/**
 * Anybody who has seen an invite link can send any number of reports. So those of members come first, and nobody's hide
 * those of others. Keeps the order otherwise, and leaves none out.
 */
export function orderReports(
  newestFirst: readonly CommunityReport[],
  wasMember: (person: Pubkey) => boolean,
): readonly CommunityReport[] {
  const counts = new Map<Pubkey, number>();
  const ranked = newestFirst.map((report) => {
    const { reporter } = report;
    const count = (counts.get(reporter) ?? 0) + 1;
    counts.set(reporter, count);
    return { report, rank: (count > FIRST_REPORTS ? 2 : 0) + (wasMember(reporter) ? 0 : 1) };
  });
  return ranked.toSorted((a, b) => a.rank - b.rank).map(({ report }) => report);
}
