import type { ComponentProps } from 'react';
import { cn } from '../cn.ts';

export function Input({ className, ...props }: ComponentProps<'input'>) {
  return <input className={cn('field', props['aria-invalid'] && 'hatch', className)} {...props} />;
}

export function Textarea({ className, ...props }: ComponentProps<'textarea'>) {
  return (
    <textarea autoComplete="off" className={cn('field', props['aria-invalid'] && 'hatch', className)} {...props} />
  );
}
