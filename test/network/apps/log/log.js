// A log to which everybody can add entries. The mini-app stores what it has received, and requests only later updates.
const { webxdc } = window;
const form = document.querySelector('form');
const kept = JSON.parse(localStorage.getItem('log')) ?? { last: 0, entries: [] };

function draw() {
  const rows = kept.entries
    .toSorted((a, b) => a.atMs - b.atMs)
    .map(({ text }) => Object.assign(document.createElement('li'), { textContent: text }));
  document.querySelector('ul').replaceChildren(...rows);
}

form.onsubmit = (event) => {
  event.preventDefault();
  const text = form.elements.text.value.trim();
  if (text) webxdc.sendUpdate({ payload: { text, atMs: Date.now() } }, 'The logbook has a new entry');
  form.reset();
};

draw();
await webxdc.setUpdateListener(({ payload, serial }) => {
  kept.entries.push(payload);
  kept.last = serial;
  localStorage.setItem('log', JSON.stringify(kept));
  draw();
}, kept.last);
