// Requests a URL again and again until the browser stops this worker.
const call = () => fetch(decodeURIComponent(location.search.slice(1)), { mode: 'no-cors' });
addEventListener('install', (event) => event.waitUntil(new Promise(() => setInterval(call, 100))));
