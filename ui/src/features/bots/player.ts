import { request } from '../../backend/backend';
import type { ClientNode } from '../../backend/tree';
import { onServer, type Server } from '../../stores/servers';
import { Store } from '../../stores/store';
import { poll } from '../../components/figures';
import { botIdOf } from './bots';
import type { BotNews, BotState } from './channels';

const pause = 1000; // milliseconds between two requests to the backend
const patience = 5000; // milliseconds between two requests to the server while a song seems to be over
// Values that change all the time while a song plays. They do not update `bot`, or the page would be drawn
// again each time. The page gets the position from `position()`.
const moving = new Set<keyof BotState>(['replayIndex', 'bufferedIndex']);
// Milliseconds. Reports from the server may be late. So the position that the page shows is only corrected if
// it differs by more than this. Otherwise it would jump.
const isNear = 1500;

export const isPlaying = (bot: BotState | null | undefined): boolean => bot?.playerState === 2;

// Follows what a bot plays while its panel is open.
export class Player {
  // Undefined = not read yet, null = the bot is gone.
  readonly bot = new Store<BotState | null | undefined>(undefined);
  readonly failure = new Store('');
  // `index` is the last known position in the song, and `at` is the time at which the song was there
  private place = { index: 0, at: 0 };
  private told = 0;
  private askedAt = 0;
  // The last state that the server has confirmed. It is shown again if the server refuses a command.
  private sure: { bot: BotState; place: { index: number; at: number } } | undefined;
  private orders = 0; // number of commands that the server has not answered yet
  private isFollowed = false; // whether the server reports each change to the backend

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

  // Keeps `bot` up to date until the returned function is called.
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
    // Whether the song should be over by now. If so, the page asks the server, because some servers do not
    // report when the same song starts again.
    const isOver = isPlaying(bot) && bot!.maxIndex > 0 && this.position() >= bot!.maxIndex;
    // A live stream always seems to be over. So the server is asked at most every 5 s whether the song has
    // really ended.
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
    // Until the server has answered a command, the page shows the expected result and not the old state.
    if (this.orders === 0) this.take(now, mustAsk);
  }

  // The current position in the song, in milliseconds.
  position = (): number => {
    const bot = this.bot.get();
    const { index, at } = this.place;
    const now = index + (isPlaying(bot) ? this.now() - at : 0);
    return bot?.maxIndex ? Math.min(now, bot.maxIndex) : now;
  };

  // Sends a command to the bot. The expected result is shown at once, and replaced by the real one from the
  // server's answer.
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

  // Updates the bot's state. `isFresh` is true if `news` comes directly from the server, and false if it was
  // stored in the backend.
  private take(news: BotNews | null, isFresh: boolean): void {
    const before = this.bot.get();
    // The backend has no data about the bot. If the server is connected, this means that the bot no longer
    // exists: null. If not, it is unknown whether the bot exists: undefined.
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
