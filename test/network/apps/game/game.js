// A game for two players. The moves are sent as updates, so players can leave and continue later. Where the opponent is
// aiming is sent in real time.
const { webxdc } = window;
const [COLUMNS, ROWS] = [7, 6];
const SEATS = ['one', 'two'];
const status = document.querySelector('[role=status]');
const next = document.querySelector('#next');

let game = play([]);
/** The column at which each player aims. */
const aims = [];

/** Gives the same result for everybody who has the same updates. Invalid moves are ignored. */
function play(updates) {
  const players = [];
  let round = 0;
  let board = emptyBoard();
  let turn = 0;
  let winner;
  for (const { payload } of updates) {
    const { again, by, column, joins, name } = payload ?? {};
    if (joins && players.length < 2 && !players.some(({ addr }) => addr === by)) players.push({ addr: by, name });
    const isOver = winner !== undefined || turn === COLUMNS * ROWS;
    if (isOver && again === round + 1) [round, board, turn, winner] = [again, emptyBoard(), 0, undefined];
    const seat = (turn + round) % 2;
    const isMove = payload?.turn === turn && payload.round === round && board[column]?.length < ROWS;
    if (isOver || !isMove || players.length < 2 || players[seat].addr !== by) continue;
    board[column].push(seat);
    turn++;
    if (hasFour(board, column)) winner = seat;
  }
  return { players, round, board, turn, winner, seat: (turn + round) % 2, isFull: turn === COLUMNS * ROWS };
}

function emptyBoard() {
  return Array.from({ length: COLUMNS }, () => []);
}

/** Whether the last piece in the column completes a row of four. */
function hasFour(board, column) {
  const row = board[column].length - 1;
  const seat = board[column][row];
  const count = (x, y) => {
    let steps = 1;
    while (board[column + x * steps]?.[row + y * steps] === seat) steps++;
    return steps - 1;
  };
  return [
    [1, 0],
    [0, 1],
    [1, 1],
    [1, -1],
  ].some(([x, y]) => count(x, y) + count(-x, -y) >= 3);
}

const ownSeat = () => game.players.findIndex(({ addr }) => addr === webxdc.selfAddr);
const send = (payload) => webxdc.sendUpdate({ payload: { by: webxdc.selfAddr, ...payload } }, 'Four in a row');

function describe() {
  const { isFull, players, seat, winner } = game;
  if (players.length === 0) return 'Nobody plays yet.';
  if (players.length === 1)
    return ownSeat() < 0 ? `${players[0].name} waits for you.` : 'Now somebody else has to join.';
  if (winner !== undefined) return winner === ownSeat() ? 'You have won.' : `${players[winner].name} has won.`;
  if (isFull) return 'Nobody has won.';
  return seat === ownSeat() ? 'It is your turn.' : `It is ${players[seat].name}’s turn.`;
}

const columns = Array.from({ length: COLUMNS }, (_, column) => {
  const button = document.createElement('button');
  button.className = 'column';
  button.ariaLabel = `Column ${column + 1}`;
  button.append(...Array.from({ length: ROWS + 1 }, () => document.createElement('span')));
  button.onclick = () => {
    if (ownSeat() === game.seat && game.winner === undefined) send({ column, turn: game.turn, round: game.round });
  };
  button.onpointerenter = () => aim(column);
  button.onfocus = () => aim(column);
  return button;
});
document.querySelector('#board').append(...columns);

function draw() {
  status.textContent = describe();
  for (const [column, button] of columns.entries()) {
    const [above, ...places] = button.children;
    const aiming = SEATS.findIndex((_, seat) => seat === game.seat && aims[seat] === column);
    above.className = aiming < 0 ? 'place' : `place aimed ${SEATS[aiming]}`;
    for (const [at, place] of places.toReversed().entries())
      place.className = `place ${SEATS[game.board[column][at]] ?? ''}`;
  }
  const isOver = game.winner !== undefined || game.isFull;
  next.hidden = isOver ? ownSeat() < 0 : ownSeat() >= 0 || game.players.length === 2;
  next.textContent = isOver ? 'Play again' : 'Play';
  next.onclick = () => send(isOver ? { again: game.round + 1 } : { joins: true, name: webxdc.selfName });
}

const channel = webxdc.joinRealtimeChannel();
channel.setListener(([seat, column]) => {
  aims[seat] = column;
  draw();
});
function aim(column) {
  const seat = ownSeat();
  if (seat < 0 || aims[seat] === column) return;
  aims[seat] = column;
  channel.send(Uint8Array.of(seat, column));
  draw();
}

await webxdc.setUpdateListener(async () => {
  // Updates from offline users may arrive late and belong before the others.
  game = play(await webxdc.getAllUpdates());
  draw();
});
draw();
