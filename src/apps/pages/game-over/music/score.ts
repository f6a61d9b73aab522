// The composition, and its arrangement for four voices. A bar has six steps, and each of the four parts has eight bars.

export type VoiceName = 'lead' | 'lead2' | 'arp' | 'bass';

export interface Note {
  /** In steps, like the length. */
  readonly start: number;
  readonly length: number;
  readonly midi: number;
  /** Starts slightly flat and slides up. */
  readonly isScooped: boolean;
  readonly velocity: number;
}

export const BARS = 32;
export const STEPS_IN_BAR = 6;

const PITCH_CLASSES = ['C', 'Db', 'D', 'Eb', 'E', 'F', 'Gb', 'G', 'Ab', 'A', 'Bb', 'B'];

interface Chord {
  readonly root: string;
  readonly third: string;
  readonly fifth: string;
  /** The bass note that leads to the next chord. */
  readonly passing?: string;
}

const F_MINOR: Chord = { root: 'F', third: 'Ab', fifth: 'C', passing: 'Eb' };
const D_FLAT: Chord = { root: 'Db', third: 'F', fifth: 'Ab', passing: 'C' };
const B_FLAT_MINOR: Chord = { root: 'Bb', third: 'Db', fifth: 'F', passing: 'Db' };
const C_MAJOR: Chord = { root: 'C', third: 'E', fifth: 'G', passing: 'G' };
const E_FLAT: Chord = { root: 'Eb', third: 'G', fifth: 'Bb' };
const A_FLAT: Chord = { root: 'Ab', third: 'C', fifth: 'Eb' };

/** One chord per bar, repeated. */
const FIRST_HALF = [F_MINOR, D_FLAT, B_FLAT_MINOR, C_MAJOR];
const SECOND_HALF = [D_FLAT, E_FLAT, A_FLAT, C_MAJOR];

const OPENING = 'C6:2 Ab5 G5 F5 G5';

/** One line per bar. A note lasts one step unless it has a number; "~" scoops it. */
const MELODY = [
  OPENING,
  'Ab5:4 F5:2',
  'Db6:2 Bb5:2 F5:2',
  'G5~:6',
  OPENING,
  'Ab5:2 Db6:4',
  'Db6:2 F6 Eb6 Db6 Bb5',
  'C6~:6',

  OPENING,
  'Ab5:4 F5:2',
  'Db6:2 Bb5:2 F5:2',
  'G5~:4 Ab5 Bb5',
  OPENING,
  'Ab5:2 Db6:4',
  'Db6:2 F6 Eb6 Db6 Bb5',
  'C6~:4 E5 F5',

  'F6:2 Eb6 Db6 Ab5:2',
  'Eb6:2 Db6 Bb5 G5:2',
  'C6:2 Eb6:2 C6 Ab5',
  'G5:2 C6:2 E6:2',
  'F6:2 Eb6 Db6 F6:2',
  'Eb6:2 Bb5:2 Eb6 F6',
  'Eb6:2 C6:2 Ab5 C6',
  'E6~:6',

  'Ab5:2 Db6:2 F6:2',
  'Eb6:3 Db6 Bb5:2',
  'C6:2 Bb5 Ab5:3',
  'G5~:6',
  'F5 Ab5 Db6:2 F6:2',
  'Eb6:4 Bb5:2',
  'C6:4 Eb6:2',
  'E6~:2 C6:2 G5:2',
];

export function arrangeVoices(): Readonly<Record<VoiceName, readonly Note[]>> {
  const bars = Array.from({ length: BARS }, (_, bar) => bar);
  const lead = MELODY.flatMap(readBar);
  return { lead, lead2: lead.flatMap(secondLead), arp: bars.flatMap(arpeggio), bass: bars.slice(4).flatMap(bassLine) };
}

const pitchClass = (name: string): number => PITCH_CLASSES.indexOf(name);
const midiOf = (name: string): number => 12 * (Number(name.at(-1)) + 1) + pitchClass(name.slice(0, -1));

/** The lowest note with this name that isn't below `lowest`. */
const atOrAbove = (lowest: number, name: string): number => lowest + ((((pitchClass(name) - lowest) % 12) + 12) % 12);

const isFirstHalf = (bar: number): boolean => bar < BARS / 2;
const chordOf = (bar: number): Chord => (isFirstHalf(bar) ? FIRST_HALF : SECOND_HALF)[bar % 4]!;

/** Places the notes one after another, from the beginning of their bar. */
function inARow(bar: number, notes: readonly (Omit<Note, 'start' | 'isScooped'> & { isScooped?: boolean })[]): Note[] {
  let start = bar * STEPS_IN_BAR;
  return notes.map((note) => {
    const timed = { isScooped: false, ...note, start };
    start += note.length;
    return timed;
  });
}

function readBar(line: string, bar: number): Note[] {
  const notes = line.split(' ').map((text) => {
    const [name = '', length = '1'] = text.split(':');
    return { length: Number(length), midi: midiOf(name.replace('~', '')), isScooped: name.endsWith('~'), velocity: 1 };
  });
  return inARow(bar, notes);
}

/** Silent at first, then an octave below the melody, and finally an octave above its lower notes. */
function secondLead(note: Note): Note[] {
  const part = Math.floor(note.start / STEPS_IN_BAR / 8);
  if (part === 0) return [];
  if (part < 3) return [{ ...note, midi: note.midi - 12, velocity: 0.55 }];
  return [{ ...note, midi: note.midi + (note.midi < midiOf('C6') ? 12 : -12), velocity: 0.4 }];
}

function arpeggio(bar: number): Note[] {
  const { root, third, fifth } = chordOf(bar);
  const base = atOrAbove(midiOf(isFirstHalf(bar) ? 'C3' : 'Bb2'), root);
  const octave = base + 12;
  const upper = [octave, atOrAbove(octave, third), atOrAbove(octave, fifth)];
  const pitches = isFirstHalf(bar)
    ? [base, atOrAbove(base, third), atOrAbove(base, fifth), ...upper]
    : [base, atOrAbove(base, fifth), ...upper, octave];
  return inARow(
    bar,
    pitches.map((midi) => ({ length: 1, midi, velocity: 1 })),
  );
}

function bassLine(bar: number): Note[] {
  const chord = chordOf(bar);
  const lowest = midiOf('F1');
  const root = atOrAbove(lowest, chord.root);
  if (isFirstHalf(bar) && chord.passing) {
    return inARow(bar, [
      { length: 4, midi: root, velocity: 1 },
      { length: 2, midi: atOrAbove(lowest, chord.passing), velocity: 1 },
    ]);
  }
  const fifth = atOrAbove(root, chord.fifth);
  return inARow(bar, [
    { length: 2, midi: root, velocity: 1 },
    { length: 1, midi: fifth, velocity: 0.8 },
    { length: 1, midi: fifth, velocity: 0.7 },
    { length: 2, midi: root + 12, velocity: 0.85 },
  ]);
}
