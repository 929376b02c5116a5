// A window whose page came up empty gets a second try, but only one in a session.
const tryAgain = () => {
  const mark = 'talvori.window.mountReloaded';
  try {
    const isWaiting = location.hash === '#waiting'; // for a window, and has nothing to show yet
    const isEmpty = document.getElementById('root')?.childElementCount === 0;
    if (isEmpty && !isWaiting && !sessionStorage.getItem(mark)) {
      sessionStorage.setItem(mark, '1');
      location.reload();
    }
  } catch {
    // Without storage nobody could tell the second try from the first.
  }
};
const patience = 10_000; // ms, and as long again where a busy machine is not yet done with loading the page
setTimeout(
  () => (document.readyState === 'complete' ? tryAgain() : setTimeout(tryAgain, patience)),
  patience,
);
