// The styles and scripts of the exported page, which has to work without the app, its fonts and its themes.

export const EXPORT_STYLESHEET = `
:root{color-scheme:dark;--ground:#0a0a0a;--side:#070707;--line:#232323;--wash:#ffffff0d;--wash-2:#ffffff17;--ink:#f0f0f0;--soft:#b4b4b4;--link:#d8e2ff}
*{box-sizing:border-box;scrollbar-width:thin;scrollbar-color:#ffffff24 transparent}
html,body{height:100%;margin:0}
body{display:flex;flex-direction:column;background:var(--ground);color:var(--ink);font:400 14px/20px 'IBM Plex Sans',system-ui,'Segoe UI',Roboto,'Noto Sans',sans-serif}
button{font:inherit;color:inherit;background:none;border:0;cursor:pointer}
:focus-visible{outline:2px solid var(--ink);outline-offset:-2px}
a{color:var(--link)}
.tabs{flex:none;display:flex;gap:4px;padding:6px 12px;background:var(--side);border-bottom:1px solid var(--line)}
.tab{padding:4px 14px;border-radius:14px;color:var(--soft)}
.tab.active,.ch.active{background:var(--wash-2);color:var(--ink)}
.tab:hover,.ch:hover{background:var(--wash)}
.view{display:none;flex:1;min-height:0}
.view.active{display:flex}
.view-text,.view-json{overflow:auto}
pre{flex:1;min-width:0;margin:0;padding:16px;font:13px/19px 'IBM Plex Mono',ui-monospace,'SF Mono','Cascadia Mono',monospace;white-space:pre-wrap;overflow-wrap:anywhere}
.lines{display:block;content-visibility:auto;contain-intrinsic-size:auto 2000px}
.side{flex:none;width:260px;display:flex;flex-direction:column;background:var(--side);border-right:1px solid var(--line)}
.community{display:flex;align-items:center;gap:10px;padding:12px;font-weight:600;overflow-wrap:anywhere;border-bottom:1px solid var(--line)}
.community img,.community .fallback{flex:none;width:32px;height:32px;border-radius:8px;object-fit:cover}
.fallback,.avatar-fallback{display:grid;place-items:center;background:var(--wash-2);font-weight:600}
.channels{flex:1;min-height:0;overflow:auto;padding:8px}
.ch{display:flex;align-items:center;gap:8px;width:100%;padding:6px 8px;border-radius:6px;color:var(--soft);text-align:start}
.ch .name{flex:1;min-width:0;overflow:hidden;text-overflow:ellipsis;white-space:nowrap}
.hash,.count,.time,.exported{color:var(--soft)}
.count,.time,.exported{font-size:12px;font-variant-numeric:tabular-nums}
.exported{padding:10px 12px;border-top:1px solid var(--line);line-height:18px}
.main{flex:1;min-width:0;display:flex;flex-direction:column}
.top{flex:none;padding:12px 16px;font-weight:600;border-bottom:1px solid var(--line);overflow-wrap:anywhere}
.panes{flex:1;min-height:0;display:flex}
.pane{display:none;flex:1;min-width:0;overflow:auto;padding:12px 0}
.pane.active{display:block}
.msg{display:flex;gap:12px;padding:6px 16px;content-visibility:auto;contain-intrinsic-size:auto 56px}
.msg:hover{background:var(--wash)}
.avatar{flex:none;width:40px;height:40px;border-radius:50%;background:var(--wash-2) center/cover no-repeat}
.msg-body{flex:1;min-width:0}
.msg-head{display:flex;flex-wrap:wrap;align-items:baseline;gap:0 8px}
.author{font-weight:600;overflow-wrap:anywhere}
.tag{padding:0 6px;border-radius:4px;background:var(--wash-2);color:var(--soft);font-size:11px;line-height:16px}
.content{overflow-wrap:anywhere;white-space:pre-wrap}
.attachment{display:block;max-width:min(400px,100%);margin-top:6px}
img.attachment,video.attachment{max-height:400px;border-radius:8px}
.file,.failed{width:fit-content;padding:8px 12px;border-radius:8px;background:var(--wash);overflow-wrap:anywhere}
.failed{color:#ffb4ab}
.reactions{display:flex;flex-wrap:wrap;gap:4px;margin-top:6px}
.reaction{padding:1px 8px;border-radius:11px;background:var(--wash-2);font-size:13px}
.empty{padding:32px 16px;margin:auto;color:var(--soft);text-align:center}
@media(max-width:640px){.view-chat.active{flex-direction:column}.side{width:auto;max-height:40%;border-right:0;border-bottom:1px solid var(--line)}}
`;

/** Contains no data from messages: names and ids are read from attributes and compared as strings. */
export const EXPORT_TAB_SCRIPT = `
(() => {
  const all = (name) => [...document.getElementsByClassName(name)];
  const mark = (elements, isActive) => {
    for (const element of elements) {
      const active = isActive(element);
      element.classList.toggle('active', active);
      if (element.localName === 'button') element.setAttribute('aria-pressed', active);
    }
  };
  const openView = (tab) => mark([...all('view'), ...all('tab')], ({ dataset }) => dataset.view === tab.dataset.view);
  const openChannel = (button) => {
    mark(all('pane'), ({ dataset }) => dataset.pane === button.dataset.ch);
    mark(all('ch'), (other) => other === button);
    document.getElementById('pane-title').textContent = button.dataset.name;
  };
  const addresses = new Map();
  for (const element of document.querySelectorAll('[data-file]')) {
    const name = element.localName === 'a' ? 'href' : 'src';
    const { file } = element.dataset;
    if (element.hasAttribute(name)) addresses.set(file, element.getAttribute(name));
    else element.setAttribute(name, addresses.get(file));
  }
  for (const tab of all('tab')) tab.addEventListener('click', () => openView(tab));
  for (const button of all('ch')) button.addEventListener('click', () => openChannel(button));
  openView(all('tab')[0]);
  const [first] = all('ch');
  if (first) openChannel(first);
})();
`;
