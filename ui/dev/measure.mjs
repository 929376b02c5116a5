// Measures the main window with 2,000 people: npm run measure
import { close, openPage } from './browser.mjs';

const page = await openPage({ query: 'people=2000', size: [1280, 720], settings: { firstStartDone: true } });
await new Promise((done) => setTimeout(done, 1000));

const result = await page.evaluate(async () => {
  const { played } = window;
  const frame = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
  const talk = (clientId, talking) =>
    played.emit('connection:on-talking-changed', {
      connectionId: 'c1',
      clientId,
      talking,
      whispering: false,
    });
  const median = (list) => list.sort((a, b) => a - b)[Math.floor(list.length / 2)].toFixed(2);

  // Which rows are touched when the first visible person talks.
  const touched = new Set();
  const observer = new MutationObserver((changes) =>
    changes.forEach(({ target }) => touched.add(target.closest('.tree-row')?.id ?? target.className)),
  );
  observer.observe(document.body, { subtree: true, childList: true, attributes: true, characterData: true });
  talk(501, true);
  await frame();
  await frame();
  observer.disconnect();

  const timed = async (count, work) => {
    const times = [];
    for (let i = 0; i < count; i++) {
      const started = performance.now();
      work(i);
      times.push(performance.now() - started);
      await frame();
    }
    return `${median(times)} ms`;
  };
  const talking = await timed(100, (i) => talk(501, i % 2 === 0));

  const scroller = document.querySelector('.channel-tree');
  let last = performance.now();
  const frames = [];
  for (let i = 0; i < 120; i++) {
    scroller.scrollTop += 200;
    await new Promise((done) => requestAnimationFrame(done));
    frames.push(performance.now() - last);
    last = performance.now();
  }

  // An hour of a busy server: 20 talk changes a second, a message every 5 seconds, a log line every 2.
  const used = () => (window.gc(), performance.memory.usedJSHeapSize / 2 ** 20);
  const hour = async (parts) => {
    for (let i = 0; i < 72_000 / parts; i++) {
      talk(1 + (i % 2000), i % 3 === 0);
      const about = { connectionId: 'c1', timestamp: Date.now() };
      if (i % 100 === 0)
        played.emit('chat:on-message', {
          ...about,
          id: `${i}`,
          channelId: 'ch-1',
          author: 'Ana',
          text: `message ${i}`,
        });
      if (i % 40 === 0)
        played.emit('connection:on-event-log', { ...about, id: `${i}`, text: `line ${i}`, level: 'info' });
      if (i % 500 === 0) await frame();
    }
    return used();
  };
  const before = [await hour(4)];
  for (let i = 0; i < 3; i++) before.push(await hour(4));
  return {
    touched: [...touched],
    talking,
    scrollFrame: `${median(frames)} ms, worst ${Math.max(...frames).toFixed(0)} ms`,
    memoryByQuarterHour: before.map((each) => `${each.toFixed(1)} MiB`),
  };
});

// A key in the chat: what it costs the page, whatever else the machine is doing.
const session = await page.createCDPSession();
await session.send('Performance.setTimeDomain', { timeDomain: 'threadTicks' });
await session.send('Performance.enable');
const worked = async () => {
  const { metrics } = await session.send('Performance.getMetrics');
  return metrics.find(({ name }) => name === 'TaskDuration').value;
};
await page.focus('.chat-input-row textarea');
const before = await worked();
for (let i = 0; i < 100; i++) await page.keyboard.press('a');
result.typing = `${(((await worked()) - before) * 10).toFixed(2)} ms of work a key`;
console.log(result);
await close();
