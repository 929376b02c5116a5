// A window whose page came up empty gets a second try, but only one in a session.
setTimeout(() => {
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
}, 10_000);
