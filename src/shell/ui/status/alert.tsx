import type { ComponentProps } from 'react';
import { cn } from '../cn.ts';

export interface AlertProps extends ComponentProps<'div'> {
  readonly variant?: 'default' | 'destructive';
}

/** A message within the page, optionally with an icon as first child. */
export function Alert({ variant = 'default', className, ...props }: AlertProps) {
  return (
    <div
      role="alert"
      className={cn(
        'relative rounded-lg border bg-card p-4 [&>.lucide]:absolute [&>.lucide]:top-4 [&>.lucide~*]:ps-7',
        variant === 'destructive' ? 'hatch border-(--ink-error) ps-5 text-error' : 'border-line',
        className,
      )}
      {...props}
    />
  );
}

export function AlertTitle({ className, children, ...props }: ComponentProps<'h5'>) {
  return (
    <h5 className={cn('mb-1 font-medium', className)} {...props}>
      {children}
    </h5>
  );
}

export function AlertDescription({ className, ...props }: ComponentProps<'div'>) {
  return <div className={cn('text-sm [&_p]:leading-relaxed', className)} {...props} />;
}

Alert.displayName = 'Alert';
AlertTitle.displayName = 'AlertTitle';
AlertDescription.displayName = 'AlertDescription';
