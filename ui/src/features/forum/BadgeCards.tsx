import { ArrowDown, ArrowUp, Award, X } from 'lucide-react';
import {
  type DragEvent,
  type FormEvent,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { errorText, onEvent, quietly, request } from '../../backend/backend';
import type { Badge, Badges } from '../../backend/forum';
import { EmptyState } from '../../components/EmptyState';
import { Failure } from '../../components/Failure';
import { OutsidePicture } from '../../components/OutsidePicture';
import { Setting } from '../../components/Setting';
import { useWork } from '../../components/useWork';
import { withoutControls, t } from '../../texts';
import { moved, without } from './badges';

// Lets the user choose which of their badges others see, and in which order.
export function BadgeCards() {
  const [badges, setBadges] = useState<Badges | null>(null);
  const [wish, setWish] = useState<Badge[] | null>(null); // the user's choice until the forum confirms it
  const [failure, setFailure] = useState('');
  const read = () => quietly(request('forum:get-badges-state').then(setBadges));
  useEffect(() => {
    read();
    request('forum:sync-badges').then(setBadges, (error: unknown) => setFailure(errorText(error)));
    return onEvent('forum:on-identity-changed', () => {
      setFailure(''); // the account or its badges have changed, so the old error message is outdated
      read();
    });
  }, []);

  const most = Math.min(badges?.equipMax ?? 0, 8);
  // The latest badges that the user has chosen while a request is running. null = no request is running. If
  // the user clicks several times during a request, only the latest choice is sent afterwards.
  const newest = useRef<Badge[] | null>(null);
  async function choose(next: Badge[]): Promise<void> {
    const isAsking = newest.current !== null;
    setWish((newest.current = next.slice(0, most)));
    if (isAsking) return;
    setFailure('');
    try {
      let sent;
      do {
        sent = newest.current;
        setBadges(await request('forum:equip-badges', { badgeIds: sent.map(({ id }) => id) }));
      } while (newest.current !== sent);
    } catch (error) {
      setFailure(errorText(error));
    }
    setWish((newest.current = null));
  }

  if (!badges) return null;
  const { permanentBadges, owned } = badges;
  const chosen = wish ?? without(badges.badges, permanentBadges);
  const others = without(owned, [...permanentBadges, ...chosen]);
  return (
    <>
      <section className="kq-card">
        <h3>{t('account.badges')}</h3>
        <p className="hint">{t('account.badgesHint')}</p>
        {owned.length === 0 && <EmptyState Icon={Award}>{t('account.noBadges')}</EmptyState>}
        <ChosenBadges badges={chosen} order={setWish} choose={(next) => void choose(next)}>
          {permanentBadges.map((badge) => (
            <div key={badge.id} className="setting badge">
              <BadgeFace badge={badge} hint={t('account.always')} />
            </div>
          ))}
        </ChosenBadges>
        <Failure text={failure} />
      </section>
      {others.length > 0 && (
        <section className="kq-card">
          <h3>{t('account.others')}</h3>
          <p className="hint">{t('account.chosen', { count: chosen.length, most })}</p>
          <div className="badge-shelf">
            {others.map((badge) => (
              <button
                key={badge.id}
                className="kq-btn"
                title={badge.description}
                disabled={chosen.length >= most}
                onClick={() => void choose([...chosen, badge])}
              >
                <BadgePicture badge={badge} />
                <bdi>{withoutControls(badge.name)}</bdi>
              </button>
            ))}
          </div>
        </section>
      )}
      <RedeemCard take={setBadges} />
    </>
  );
}

interface ChosenBadgesProps {
  badges: Badge[];
  // While the user drags a badge, this function shows the badges in a new order. With null, it shows them in
  // the old order again.
  order: (badges: Badge[] | null) => void;
  choose: (badges: Badge[]) => void;
  children: ReactNode; // rows that are shown above the list of chosen badges
}

// The chosen badges. The user sorts them by drag and drop, or with buttons, which the keyboard reaches, too.
function ChosenBadges({ badges, order, choose, children }: ChosenBadgesProps) {
  const [dragged, setDragged] = useState(0); // the id of the badge that is being dragged; 0 = none
  const list = useRef<HTMLDivElement>(null);
  // When the user moves a badge with a button, the badge's row moves, and the clicked button loses the focus.
  // These are the names of the buttons that may get the focus then. The first one is the clicked button. If
  // it is disabled now, the button for the other direction gets the focus.
  const pressed = useRef<string[]>([]);
  useLayoutEffect(() => {
    const buttons = pressed.current.map((name) =>
      list.current?.querySelector<HTMLElement>(`[name="${name}"]`),
    );
    buttons.find((button) => button?.matches(':enabled'))?.focus();
    pressed.current = [];
  }, [badges]);

  const step = (badge: Badge, at: number, by: 1 | -1) => (
    <button
      name={`${badge.id}:${by}`}
      className="icon-btn"
      title={t(by < 0 ? 'account.earlier' : 'account.later')}
      aria-label={`${t(by < 0 ? 'account.earlier' : 'account.later')}: ${withoutControls(badge.name)}`}
      disabled={!badges[at + by]}
      onClick={() => {
        pressed.current = [`${badge.id}:${by}`, `${badge.id}:${-by}`];
        choose(moved(badges, badge, at + by));
      }}
    >
      {by < 0 ? <ArrowUp size={15} /> : <ArrowDown size={15} />}
    </button>
  );
  function dragStart({ dataTransfer }: DragEvent, badge: Badge): void {
    dataTransfer.setData('application/x-kq-badge', String(badge.id));
    dataTransfer.effectAllowed = 'move';
    setDragged(badge.id);
  }
  function dragOver(event: DragEvent, at: number): void {
    if (!dragged) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'move';
    const badge = badges.find(({ id }) => id === dragged);
    if (badge && badge !== badges[at]) order(moved(badges, badge, at));
  }
  function dragEnd(event: DragEvent): void {
    setDragged(0);
    if (event.dataTransfer.dropEffect === 'none') order(null);
    else choose(badges);
  }

  return (
    <div ref={list}>
      {children}
      {badges.map((badge, at) => (
        <div
          key={badge.id}
          className={badge.id === dragged ? 'setting badge dragged' : 'setting badge'}
          draggable
          onDragStart={(event) => dragStart(event, badge)}
          onDragOver={(event) => dragOver(event, at)}
          onDrop={(event) => event.preventDefault()}
          onDragEnd={dragEnd}
        >
          <BadgeFace badge={badge} hint={badge.description} />
          {badges.length > 1 && step(badge, at, -1)}
          {badges.length > 1 && step(badge, at, 1)}
          <button
            className="icon-btn"
            title={t('account.putAway')}
            aria-label={`${t('account.putAway')}: ${withoutControls(badge.name)}`}
            onClick={() => choose(without(badges, [badge]))}
          >
            <X size={15} />
          </button>
        </div>
      ))}
    </div>
  );
}

const BadgePicture = ({ badge }: { badge: Badge }) => (
  <OutsidePicture url={badge.imageUrl} alt="">
    <Award size={24} strokeWidth={1.5} aria-hidden />
  </OutsidePicture>
);

const BadgeFace = ({ badge, hint }: { badge: Badge; hint?: string }) => (
  <div className="badge-face">
    <BadgePicture badge={badge} />
    <div>
      <bdi>{withoutControls(badge.name)}</bdi>
      {hint && (
        <div className="hint">
          <bdi>{hint}</bdi>
        </div>
      )}
    </div>
  </div>
);

function RedeemCard({ take }: { take: (badges: Badges) => void }) {
  const [code, setCode] = useState('');
  const [news, setNews] = useState('');
  const { busy, error, work } = useWork(errorText);

  function submit(event: FormEvent): void {
    event.preventDefault();
    setNews('');
    if (busy) return;
    void work(async () => {
      const badges = await request('forum:redeem-badge', { code });
      take(badges);
      setCode('');
      const { redeemed } = badges;
      setNews(
        redeemed ? t('account.brought', { name: withoutControls(redeemed.name) }) : t('account.redeemed'),
      );
    });
  }

  return (
    <form className="kq-card" onSubmit={submit}>
      <Setting title={t('account.code')} hint={t('account.codeHint')}>
        <input
          type="text"
          className="badge-code"
          aria-label={t('account.code')}
          value={code}
          required
          spellCheck={false}
          onChange={({ target }) => setCode(target.value)}
        />
        <button type="submit" className="kq-btn" disabled={busy || !code.trim()}>
          {t('account.redeem')}
        </button>
      </Setting>
      <Failure text={error} />
      <p role="status">{news}</p>
    </form>
  );
}
