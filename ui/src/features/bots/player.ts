import { request } from '../../backend/backend';
import type { ClientNode } from '../../backend/tree';
import { onServer, type Server } from '../../stores/servers';
import { Store } from '../../stores/store';
import { poll } from '../../components/figures';
import { botIdOf } from './bots';
import type { BotNews, BotState } from './channels';

const pause = 1000; // milliseconds between two requests to the backend
const patience = 5000; // milliseconds between two requests to the server about a song that seems to be over
// These values change all the time while a song plays. They do not update `bot`, because the page calls
// `position()` every second.
const moving = new Set<keyof BotState>(['replayIndex', 'bufferedIndex']);
// Milliseconds. A smaller difference comes from late reports, so the shown position does not jump.
const isNear = 1500;

export const isPlaying = (bot: BotState | null | undefined): boolean => bot?.playerState === 2;

// Follows what a bot plays while its panel is open.
export class Player {
  // Undefined = not read yet, null = the bot is gone.
  readonly bot = new Store<BotState | null | undefined>(undefined);
  readonly failure = new Store('');
  private place = { index: 0, at: 0 }; // the last known position in the song, and its time
  private told = 0;
  private askedAt = 0;
  // The last confirmed state, which comes back if the server refuses an order.
  private sure: { bot: BotState; place: { index: number; at: number } } | undefined;
  private orders = 0; // orders that the server has not answered yet
  private isFollowed = false; // the backend gets every change from the server

  constructor(
    readonly server: Server,
    readonly client: ClientNode,
    private now = () => performance.now(),
  ) {}

  private of = () => ({
    ...onServer(this.server),
    botId: botIdOf(this.server, this.client),
    playlistVersion: this.bot.get()?.playlistVersion,
  });

  // Keeps `bot` up to date. The function that it returns ends this.
  follow = (): (() => void) => {
    this.isFollowed = false;
    const forget = () => {
      if (document.hidden || this.server.status.get().state !== 'connected') this.isFollowed = false;
    };
    const ends = [
      this.server.status.subscribe(forget),
      poll(
        () => this.look(),
        pause,
        () => this.failure.set(''),
        (reason) => this.failure.set(reason),
      ),
      () => document.removeEventListener('visibilitychange', forget),
    ];
    document.addEventListener('visibilitychange', forget);
    return () => ends.forEach((end) => end());
  };

  private async look(): Promise<void> {
    const bot = this.bot.get();
    // A server that plays the same song again may not report it.
    const isOver = isPlaying(bot) && bot!.maxIndex > 0 && this.position() >= bot!.maxIndex;
    // A live broadcast always seems to be over, so the server is not asked each time.
    const mustAsk = !this.isFollowed || (isOver && this.now() - this.askedAt >= patience);
    if (mustAsk) {
      this.isFollowed = true;
      this.askedAt = this.now();
    }
    let now: BotNews | null = null;
    try {
      now = await request(mustAsk ? 'connection:load-bot-info' : 'connection:get-bot-info', this.of());
    } finally {
      if (!now) this.isFollowed = false;
    }
    // While an order is on its way, the page shows its expected result, not the old state.
    if (this.orders === 0) this.take(now, mustAsk);
  }

  // The current position in the song, in milliseconds.
  position = (): number => {
    const bot = this.bot.get();
    const { index, at } = this.place;
    const now = index + (isPlaying(bot) ? this.now() - at : 0);
    return bot?.maxIndex ? Math.min(now, bot.maxIndex) : now;
  };

  // Sends an order and shows its expected result at once. The answer has the real one.
  async order(
    send: (of: { connectionId: string; botId: string }) => Promise<BotNews | null>,
    meanwhile: Partial<BotState> = {},
  ): Promise<void> {
    const bot = this.bot.get();
    if (!bot) return;
    if (this.orders === 0) this.sure = { bot, place: this.place };
    this.place = { index: meanwhile.replayIndex ?? this.position(), at: this.now() };
    this.bot.set({ ...bot, ...meanwhile });
    this.orders++;
    let answer: BotNews | null | undefined;
    try {
      answer = await send(this.of());
    } finally {
      this.orders--;
      if (this.orders === 0) {
        if (answer !== undefined) this.take(answer, true);
        else if (this.sure) {
          this.place = this.sure.place;
          this.bot.set(this.sure.bot);
        }
      }
    }
  }

  // `isFresh`: the server has just been asked.
  private take(news: BotNews | null, isFresh: boolean): void {
    const before = this.bot.get();
    // Without a connection it is unknown whether the bot still exists.
    if (!news) return this.bot.set(this.server.status.get().state === 'connected' ? null : undefined);
    const { playlist = before?.playlist ?? [] } = news;
    const playlistVersion = news.playlist ? news.playlistVersion : before?.playlistVersion;
    const now = { ...news, playlist, playlistVersion };
    const shown = this.position();
    const isSame =
      before?.currentTrackId === now.currentTrackId && before?.currentTrackUrl === now.currentTrackUrl;
    const goesOn = isSame && (isPlaying(now) || now.playerState === 3);
    const isOld =
      now.replayIndex === this.told || (isPlaying(now) && Math.abs(now.replayIndex - shown) < isNear);
    this.place = { index: !isFresh && goesOn && isOld ? shown : now.replayIndex, at: this.now() };
    this.told = now.replayIndex;
    const keys = Object.keys({ ...before, ...now }) as (keyof BotState)[];
    const isDrawn = (key: keyof BotState) => !isPlaying(now) || !moving.has(key);
    if (!before || keys.some((key) => isDrawn(key) && before[key] !== now[key])) this.bot.set(now);
  }
}

// "3:05", "1:02:00"
export function clock(milliseconds: number): string {
  const seconds = Math.floor(Math.max(0, milliseconds) / 1000);
  const two = (value: number) => String(value).padStart(2, '0');
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60];
  return `${hours > 0 ? `${hours}:${two(minutes)}` : minutes}:${two(seconds % 60)}`;
}
