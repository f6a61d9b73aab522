import { useEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import type { Release } from '#src/core/contracts/release.ts';
import { isReducedMotion } from '#src/shell/gestures/reduced-effects.ts';

const PIECES = 180;
const PLAYS_MS = 4_000;
const FADES_MS = 800;
const CONFETTI_COLORS = ['#a855f7', '#ec4899', '#f59e0b', '#22c55e', '#3b82f6', '#f43f5e', '#facc15'];

/** Covers the whole page and plays once. To repeat it, mount it again with a new key. */
export function Confetti() {
  const canvas = useRef<HTMLCanvasElement>(null);
  useEffect(() => (canvas.current && !isReducedMotion() ? throwConfetti(canvas.current) : undefined), []);
  return createPortal(
    <canvas ref={canvas} aria-hidden className="pointer-events-none fixed inset-0 z-1000 size-full" />,
    document.body,
  );
}

/** Positions in pixels, speeds in pixels per frame, angles in radians. */
interface Piece {
  x: number;
  y: number;
  speedX: number;
  speedY: number;
  rotation: number;
  wobble: number;
  readonly spin: number;
  readonly size: number;
  readonly color: string;
}

function throwConfetti(canvas: HTMLCanvasElement): Release | undefined {
  const context = canvas.getContext('2d');
  if (!context) return undefined;
  const { innerWidth: width, innerHeight: height, devicePixelRatio: scale } = window;
  canvas.width = width * scale;
  canvas.height = height * scale;
  context.scale(scale, scale);
  const pieces = Array.from({ length: PIECES }, (_, index) => makePiece(index, width, height));
  let startMs: number | undefined;
  let frame = requestAnimationFrame(function draw(nowMs) {
    startMs ??= nowMs;
    const playedMs = nowMs - startMs;
    context.clearRect(0, 0, width, height);
    if (playedMs >= PLAYS_MS) return;
    context.globalAlpha = Math.min((PLAYS_MS - playedMs) / FADES_MS, 1);
    for (const piece of pieces) {
      movePiece(piece);
      drawPiece(context, piece);
    }
    frame = requestAnimationFrame(draw);
  });
  return () => cancelAnimationFrame(frame);
}

/** Pieces start alternately from the two lower corners and fly towards the middle. */
function makePiece(index: number, width: number, height: number): Piece {
  const isLeft = index % 2 === 0;
  const direction = ((isLeft ? -60 : -120) * Math.PI) / 180 + (Math.random() - 0.5) * 0.7;
  const speed = height * (0.018 + Math.random() * 0.014);
  return {
    x: isLeft ? 0 : width,
    y: height,
    speedX: Math.cos(direction) * speed,
    speedY: Math.sin(direction) * speed,
    size: 6 + Math.random() * 6,
    rotation: Math.random() * Math.PI,
    spin: (Math.random() - 0.5) * 0.3,
    wobble: Math.random() * 2 * Math.PI,
    color: CONFETTI_COLORS[index % CONFETTI_COLORS.length]!,
  };
}

function movePiece(piece: Piece): void {
  piece.speedY = (piece.speedY + 0.35) * 0.99;
  piece.speedX *= 0.99;
  piece.wobble += 0.1;
  piece.x += piece.speedX + Math.sin(piece.wobble);
  piece.y += piece.speedY;
  piece.rotation += piece.spin;
}

/** The height changes with the wobble, as if the piece were turning over. */
function drawPiece(context: CanvasRenderingContext2D, { x, y, rotation, size, wobble, color }: Piece): void {
  context.save();
  context.translate(x, y);
  context.rotate(rotation);
  context.fillStyle = color;
  context.fillRect(-size / 2, -size / 4, size, (size / 2) * Math.abs(Math.cos(wobble)));
  context.restore();
}
