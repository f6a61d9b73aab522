// An installed web app has no browser around it: the styles lock the page's own scrolling there.
if (matchMedia('(display-mode: standalone), (display-mode: fullscreen)').matches || navigator.standalone) {
  document.documentElement.classList.add('standalone');
}
