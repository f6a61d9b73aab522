import type { ComponentProps, CSSProperties } from 'react';
import { cn } from '../cn.ts';

export interface SliderProps extends Omit<ComponentProps<'input'>, 'value' | 'onChange' | 'min' | 'max' | 'step'> {
  readonly 'aria-label': string;
  readonly value: number;
  readonly onValueChange: (value: number) => void;
  readonly min?: number;
  readonly max?: number;
  readonly step?: number;
}

/** Set `aria-valuetext` if the number alone isn't meaningful. */
export function Slider({
  value,
  onValueChange,
  min = 0,
  max = 100,
  step = 1,
  className,
  style,
  ...props
}: SliderProps) {
  const filled = `${((value - min) / (max - min || 1)) * 100}%`;
  return (
    <input
      type="range"
      {...props}
      {...{ min, max, step, value }}
      className={cn('slider', className)}
      style={{ ...style, '--at': filled } as CSSProperties}
      onChange={(event) => onValueChange(event.currentTarget.valueAsNumber)}
    />
  );
}
