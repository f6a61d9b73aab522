// A list that everybody in the conversation can change. Each change names its entry, so it may arrive late or twice.
const { webxdc } = window;
const form = document.querySelector('form');
const list = document.querySelector('ul');
const empty = document.querySelector('#empty');

/** The changes received from the conversation. */
let shared = [];
/** This user's changes that haven't been received back yet. */
let own = [];
let unsent = [];

function entries() {
  const all = new Map();
  for (const { id, isDone, isGone, text } of [...shared, ...own]) {
    if (typeof text === 'string' && !all.has(id)) all.set(id, { id, text, isDone: false });
    const entry = all.get(id);
    if (entry && typeof isDone === 'boolean') entry.isDone = isDone;
    if (entry && isGone) entry.isGone = true;
  }
  return [...all.values()].filter(({ isGone }) => !isGone);
}

function change(fields) {
  const made = { key: crypto.randomUUID(), ...fields };
  own.push(made);
  if (unsent.push(made) === 1) setTimeout(send, 0);
  draw();
}

/** Quick changes are combined, because only one update per second is allowed. */
let sentMs = 0;
function send() {
  const waitMs = sentMs + webxdc.sendUpdateInterval - Date.now();
  if (waitMs > 0) return void setTimeout(send, waitMs);
  sentMs = Date.now();
  webxdc.sendUpdate({ payload: { changes: unsent } }, 'The list has changed');
  unsent = [];
}

function draw() {
  const rows = entries().map(({ id, isDone, text }) => {
    const row = document.createElement('li');
    const label = document.createElement('label');
    const box = Object.assign(document.createElement('input'), { type: 'checkbox', checked: isDone });
    const remove = Object.assign(document.createElement('button'), { textContent: '✕', ariaLabel: `Remove ${text}` });
    label.append(box, Object.assign(document.createElement('span'), { textContent: text }));
    box.onchange = () => change({ id, isDone: box.checked });
    remove.onclick = () => change({ id, isGone: true });
    row.append(label, remove);
    return row;
  });
  list.replaceChildren(...rows);
  empty.hidden = rows.length > 0;
}

form.onsubmit = (event) => {
  event.preventDefault();
  const text = form.elements.text.value.trim();
  if (text) change({ id: crypto.randomUUID(), text });
  form.reset();
};

await webxdc.setUpdateListener(async () => {
  // Updates from offline users may arrive late and belong before the others.
  const updates = await webxdc.getAllUpdates();
  shared = updates.flatMap(({ payload }) => (Array.isArray(payload?.changes) ? payload.changes : []));
  const known = new Set(shared.map(({ key }) => key));
  own = own.filter(({ key }) => !known.has(key));
  draw();
});
draw();
