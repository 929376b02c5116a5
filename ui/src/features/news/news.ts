import { onEvent, quietly, request } from '../../backend/backend';
import { run } from '../../stores/dialogs';
import { Store } from '../../stores/store';
import { currentLanguage } from '../../texts';
import type { NewsEntry } from './channels';

export const news = new Store<NewsEntry[]>([]);

const askEvery = 10 * 60_000;

export function startNews(): void {
  let language = currentLanguage();
  const ask = () =>
    quietly(
      // The news exist only in German and English. So users of any other language get the English news.
      request('app:refresh-status-news', { lang: language === 'de' ? 'de' : 'en' }).then((now) =>
        news.set(now ?? []),
      ),
    );
  onEvent('app:on-application-language-changed', (event) => {
    if (event.language === language) return;
    language = event.language;
    ask();
  });
  setInterval(ask, askEvery);
  ask();
}

export function openNews({ action, url }: NewsEntry): void {
  if (action === 'open-updater') run(request('app:open-updater-window'));
  else if (url) run(request('app:open-external', url));
}
