// One letter per pixel. Letters that aren't in the palette are transparent.

export interface Sprite {
  readonly width: number;
  readonly height: number;
  readonly palette: Readonly<Record<string, string>>;
  readonly rows: readonly string[];
}

export const GLOVE: Sprite = {
  width: 19,
  height: 9,
  palette: { W: '#ffffff', G: '#8f88a8' },
  rows: [
    '....GGGGGG',
    '..GGWWWWWWGGGGGGGG',
    'GGWWWWWWWWWWWWWWWWG',
    'GWWWWWWWWWGGGGGGGG',
    'GWWWWWWGWWWWG',
    'GWWWWWWGGGGG',
    'GWWWWWWGWWWG',
    'GGWWWWWGGGG',
    '..GGGGGG',
  ],
};

const DOVE = {
  width: 30,
  height: 16,
  palette: {
    W: '#fffbe8',
    G: '#c4bdd8',
    K: '#1d1726',
    B: '#d9a3ad',
    S: '#8a6a34',
    L: '#86c94f',
    D: '#4f8f2f',
  },
};

export const DOVE_WINGS_UP: Sprite = {
  ...DOVE,
  rows: [
    '....WWW.....GG',
    '....WWWWW...GGGG',
    '.....WWWWWW..GGGG',
    '.....WWWWWWW.GGGGG',
    '......WWWWWWWGGGGGG.WWW...L',
    '.......WWWWWWWGGGG.WWWWW.LL',
    '........WWWWWWWGGWWWWWKW.LDL',
    '.........WWWWWWWWWWWWWWBBSSSLL',
    'GG........GWWWWWWWWWWWWW..DLD',
    'WWWWG..WWWWGGWWWWWWWWWW....D',
    'WWWWWWWWWWWWWWWWWWWWWW',
    'WWWWG..GGWWWWWWWWWWWG',
    'GG........GGGWWWGGG',
    '.',
    '.',
    '.',
  ],
};

export const DOVE_WINGS_DOWN: Sprite = {
  ...DOVE,
  rows: [
    '.',
    '.',
    '.',
    '.',
    '....................WWW...L',
    '...................WWWWW.LL',
    '.................WWWWWKW.LDL',
    '.............WWWWWWWWWWBBSSSLL',
    'GG.......WWWWWWWWWWWWWWW..DLD',
    'WWWWG..WWWGGGGGGGGWWWWW....D',
    'WWWWWWWWWGWWWWWWWWGWWW',
    'WWWWG..GGWWWWWWWWGWWG',
    'GG......GWWWWWWWGGG',
    '.......GWWWWWWG',
    '......GWWWWWG',
    '......WWWWG',
  ],
};

export const DOVE_PERCHED: Sprite = {
  ...DOVE,
  palette: { ...DOVE.palette, F: '#e0788a' },
  rows: [
    '....................WWW...L',
    '...................WWWWW.LL',
    '...................WWWKW.LDL',
    '...................WWWWBBSSSLL',
    '..................WWWWWW..DLD',
    '................WWWWWWWW...D',
    '.............WWWWWWWWWWW',
    '..........GWWWWWWWWWWWWWW',
    '.......GGWWWWWWWWWWWWWWWW',
    '.....GGWWWWWWWWWGWWWWWWWW',
    '...WWGGGWWWWWWGGWWWWWWWW',
    '.WWWWWWGGGGGGGGWWWWWWWW',
    'WWWWWG...GWWWWWWWWWWWG',
    '.WW........GGGGGGGGG',
    '................F..F',
    '...............FFFFFF',
  ],
};
