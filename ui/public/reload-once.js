// A window whose page came up empty gets a second try, but only one in a session.
const tryAgain = () => {
  const mark = 'talvori.window.mountReloaded';
  try {
    const isEmpty = document.getElementById('root')?.childElementCount === 0;
    if (isEmpty && !sessionStorage.getItem(mark)) {
      sessionStorage.setItem(mark, '1');
      location.reload();
    }
  } catch {
    // Without storage nobody could tell the second try from the first.
  }
};
const patience = 10_000; // ms
const tryLater = () => setTimeout(tryAgain, patience);
// A preloaded page has nothing to show until a window takes it.
if (location.hash === '#waiting') window.kq.named.then(tryLater);
else {
  addEventListener('load', tryLater); // a busy machine may take long until then
  setTimeout(tryAgain, 3 * patience); // in case it never finishes loading
}
