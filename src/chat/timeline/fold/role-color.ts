// Role colours are numbers of the form 0xrrggbb; 0 means no colour.

export const MAX_ROLE_COLOR = 0xffff_ffff;

export function clampRoleColor(color: number): number {
  return Number.isFinite(color) && color >= 0 && color <= MAX_ROLE_COLOR ? Math.trunc(color) : 0;
}

export function roleColorHex(color: number): string | undefined {
  const rgb = Number.isFinite(color) ? color & 0xff_ffff : 0;
  return rgb ? `#${rgb.toString(16).padStart(6, '0')}` : undefined;
}

export function parseColorHex(text: string): number {
  const digits = /^#?([0-9a-f]{6})$/i.exec(text.trim())?.[1];
  return digits ? Number.parseInt(digits, 16) : 0;
}
