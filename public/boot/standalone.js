// An installed web app has no browser interface around it, so the styles disable the page's own scrolling there.
if (matchMedia('(display-mode: standalone), (display-mode: fullscreen)').matches || navigator.standalone) {
  document.documentElement.classList.add('standalone');
}
// The browser only offers once to install the app, possibly before the app runs. The settings page uses the stored
// event.
addEventListener('beforeinstallprompt', (event) => {
  event.preventDefault();
  window.installOffer = event;
});
addEventListener('appinstalled', () => (window.installOffer = undefined));
