'use no memo';

import { useContext } from 'react';
import { Link } from '#src/shell/routes/router.tsx';
import { COPY_URL } from '#src/chat/timeline/dom-attributes.ts';
import { RouteLabelContext, routeLabelOf, shortRoutePathLabel } from './route-label-context.ts';

export const CHIP_CLASS = 'rounded-xs bg-primary/15 px-1 font-medium box-decoration-clone';

interface SelfLinkChipProps {
  /** The link as it was written, for copying. */
  readonly url: string;
  readonly path: string;
}

/** A link to another page of the app. */
export function SelfLinkChip({ url, path }: SelfLinkChipProps) {
  const label = routeLabelOf(useContext(RouteLabelContext), path);
  return (
    <Link to={path} data-tip={url} {...{ [COPY_URL]: url }} className={`${CHIP_CLASS} hover:bg-primary/25`}>
      <bdi>{label ?? shortRoutePathLabel(path)}</bdi>
    </Link>
  );
}
