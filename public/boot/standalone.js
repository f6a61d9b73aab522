// An installed web app has no browser around it: the styles lock the page's own scrolling there.
if (matchMedia('(display-mode: standalone), (display-mode: fullscreen)').matches || navigator.standalone) {
  document.documentElement.classList.add('standalone');
}
// The browser offers to install the program once, and may do so before the program runs. The settings take it from here.
addEventListener('beforeinstallprompt', (event) => {
  event.preventDefault();
  window.installOffer = event;
});
addEventListener('appinstalled', () => (window.installOffer = undefined));
