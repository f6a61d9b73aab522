'use no memo';

import type { ComponentProps } from 'react';
import { cn } from '../cn.ts';

/** A label is required because the area can be focused, so that it can be scrolled by keyboard. */
export type ScrollAreaProps = ComponentProps<'section'> &
  ({ readonly 'aria-label': string } | { readonly 'aria-labelledby': string });

/** A scroll container that doesn't scroll the page when it reaches its end. */
export function ScrollArea({ className, ...props }: ScrollAreaProps) {
  // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- without it no key could scroll a list of plain text
  return <section tabIndex={0} className={cn('overflow-auto overscroll-contain', className)} {...props} />;
}
