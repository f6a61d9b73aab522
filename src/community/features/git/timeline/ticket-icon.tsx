import { CircleDot, GitPullRequest } from 'lucide-react';
import type { GitWorkItem } from '#src/core/nostr/git-tickets.ts';
import { cn } from '#src/shell/ui/cn.ts';

interface TicketIconProps extends Pick<GitWorkItem, 'type'> {
  readonly className?: string;
}

export function TicketIcon({ className, type }: TicketIconProps) {
  const Icon = type === 'issue' ? CircleDot : GitPullRequest;
  return <Icon aria-hidden className={cn('size-4 flex-none', className)} />;
}
