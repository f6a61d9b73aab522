import * as SwitchPrimitive from 'radix-ui/switch';
import type { ComponentProps } from 'react';
import { hapticSelection } from '../../gestures/haptics.ts';
import { cn } from '../cn.ts';

export function Switch({ className, onCheckedChange, ...props }: ComponentProps<typeof SwitchPrimitive.Root>) {
  const change = (checked: boolean) => {
    hapticSelection();
    onCheckedChange?.(checked);
  };
  return (
    <SwitchPrimitive.Root className={cn('switch', className)} onCheckedChange={change} {...props}>
      <SwitchPrimitive.Thumb />
    </SwitchPrimitive.Root>
  );
}
