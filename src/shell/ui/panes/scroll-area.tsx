import type { ComponentProps } from 'react';
import { cn } from '../cn.ts';

/** The name says what is inside: the keyboard can reach and scroll it. */
export type ScrollAreaProps = ComponentProps<'section'> &
  ({ readonly 'aria-label': string } | { readonly 'aria-labelledby': string });

/** Scrolls by itself and never takes the page along. */
export function ScrollArea({ className, ...props }: ScrollAreaProps) {
  // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- without it no key could scroll a list of plain text
  return <section tabIndex={0} className={cn('overflow-auto overscroll-contain', className)} {...props} />;
}
