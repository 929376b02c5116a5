import './admin.css';
import { useEffect, useState } from 'react';
import { askKick, personRefOf, currentLogins } from '../../actions/people';
import { oneByOne } from '../../actions/oneByOne';
import { errorKind, quietly, request } from '../../backend/backend';
import type { PersonRef } from '../../backend/connection';
import type { ClientNode } from '../../backend/tree';
import { Field } from '../../components/Fields';
import { openDialog, showNotice } from '../../stores/dialogs';
import { powerOf } from '../../stores/rights';
import { onServer, type Server } from '../../stores/servers';
import { Store, useStore } from '../../stores/store';
import { namesText, t } from '../../texts';
import { findOwnAddress, ownAddress, ownLogins } from './addresses';
import { kindText } from './bans';
import type { Ban, BanForm, BanKind, BanResult, PatternTest } from './channels';
import { DurationField } from './DurationField';

// The default values of the dialog for banning people who are online. The ban applies to their identity,
// address and device, because the server knows all three.
const firstWish = {
  banUid: true,
  banIp: true,
  banHwid: true,
  banName: false,
  durationSeconds: 86_400,
  reason: '',
};
type Wish = typeof firstWish;

// The proposed duration of a ban: a day, or the longest one that the user may choose. 0 = there is no limit.
function usualDuration(server: Server): number {
  const longest = powerOf(server.id, 'i_client_ban_max_bantime');
  return longest > 0 ? Math.min(longest, firstWish.durationSeconds) : firstWish.durationSeconds;
}

// Milliseconds. A ban waits at most this long for people's addresses, because it may be urgent.
const patience = 2000;

const switches: [keyof Wish & `ban${string}`, BanKind][] = [
  ['banUid', 'uid'],
  ['banIp', 'ip'],
  ['banHwid', 'hwid'],
  ['banName', 'name'],
];

export function askBan(server: Server, people: ClientNode[]): void {
  const twins = ownLogins(people).map(({ meta }) => meta.nickname);
  const self = server.tree.self.get()?.meta.uid;
  // Whether one of the people to ban is the user's own old login. The server may still list it after a lost
  // connection.
  const isOwn = people.some(({ meta }) => self && meta.uid === self);
  const wish = new Store({
    ...firstWish,
    banUid: !isOwn,
    banHwid: twins.length === 0,
    durationSeconds: usualDuration(server),
  });
  const neighbours = new Store<string[]>([]); // people to ban who have the user's own IP address
  const looking = findOwnAddress(server, people, ({ meta }) => {
    neighbours.set([...neighbours.get(), meta.nickname]);
    wish.change({ banIp: false });
  });
  quietly(looking);
  const results: [string, BanResult][] = [];
  // If somebody has reconnected, the ban hits their new login. But a person with the user's own identity may
  // only be the user's old login, so the ban must not hit the present one.
  const before = isOwn ? currentLogins(server) : new Set<string>();
  const ban = oneByOne(
    people,
    ({ meta }) => meta.nickname,
    async (person) => {
      results.push([
        person.meta.nickname,
        await banPerson(server, personRefOf(server, person, before), wish.get()),
      ]);
    },
  );
  const names = people.map(({ meta }) => meta.nickname);
  openDialog({
    title:
      names.length === 1
        ? t('ban.personTitle', { name: names[0]! })
        : t('ban.peopleTitle', { count: names.length }),
    text: names.length > 1 ? namesText(names) : undefined,
    content: (
      <BanPeopleFields
        isOne={people.length === 1}
        wish={wish}
        neighbours={neighbours}
        twins={twins}
        isOwn={isOwn}
      />
    ),
    buttons: [
      { label: t('common.cancel') },
      {
        label: t('ban.confirm'),
        kind: 'danger',
        run: async () => {
          const seen = neighbours.get();
          await Promise.race([looking.catch(() => {}), new Promise((go) => setTimeout(go, patience))]);
          // If a new warning has appeared since the click on the button, nobody is banned yet. The user has
          // to read the warning first, and then click again.
          if (neighbours.get() !== seen) throw new Error(t('ban.lookAgain'));
          const { banUid, banIp, banHwid, banName } = wish.get();
          if (!banUid && !banIp && !banHwid && !banName) throw new Error(t('ban.needsKind'));
          await ban().finally(() => tellMissing(results.splice(0)));
        },
      },
    ],
  });
}

// Bans one person who is online. If the person has disconnected while the dialog was open, only their
// identity is banned.
async function banPerson(server: Server, who: PersonRef, wish: Wish): Promise<BanResult> {
  const { uniqueId: uid } = who;
  try {
    return await request('connection:ban-client', {
      ...onServer(server),
      ...who,
      ...wish,
    });
  } catch (error) {
    if (errorKind(error) !== 'somebody-else' || !uid || !wish.banUid) throw error;
    const { durationSeconds, reason } = wish;
    try {
      await request('connection:add-ban', { ...onServer(server), uid, durationSeconds, reason });
    } catch (refused) {
      // Another moderator was quicker.
      if (errorKind(refused) !== 'exists') throw refused;
      showNotice(t('ban.exists'));
      return { banned: ['uid'], missing: [] };
    }
    const others = switches.filter(([name, kind]) => wish[name] && kind !== 'uid');
    return { banned: ['uid'], missing: others.map(([, kind]) => kind) };
  }
}

// Tells the user which bans are missing, for example because the server did not know a person's address.
function tellMissing(results: [string, BanResult][]): void {
  const groups = new Map<string, string[]>();
  for (const [name, { banned, missing }] of results) {
    if (missing.length === 0) continue;
    const key = JSON.stringify([banned.length > 0, missing]);
    groups.set(key, [...(groups.get(key) ?? []), name]);
  }
  for (const [key, names] of groups) {
    const [isBanned, missing] = JSON.parse(key) as [boolean, BanKind[]];
    showNotice(
      t(isBanned ? 'ban.partly' : 'ban.notAtAll', {
        names: namesText(names),
        missing: namesText(missing.map(kindText)),
      }),
      !isBanned,
    );
  }
}

interface BanPeopleFieldsProps {
  isOne: boolean; // one person only, named in the title
  wish: Store<Wish>;
  neighbours: Store<string[]>;
  twins: string[];
  isOwn: boolean;
}

function BanPeopleFields({ isOne, wish, neighbours, twins, isOwn }: BanPeopleFieldsProps) {
  const now = useStore(wish);
  const names = useStore(neighbours);
  const alsoOwn: Partial<Record<BanKind, string[]>> = { ip: names, hwid: twins };
  return (
    <div className="dialog-columns">
      <fieldset className="checks wide">
        <legend>{t('ban.by')}</legend>
        {switches.map(([name, kind]) => (
          <label key={name} className="check">
            <input
              type="checkbox"
              checked={now[name]}
              onChange={({ target }) => wish.change({ [name]: target.checked })}
            />
            <span>
              {kindText(kind)}{' '}
              <span className="hint">
                {alsoOwn[kind]?.length
                  ? [t('ban.alsoYours'), ...(isOne ? [] : [namesText(alsoOwn[kind])])].join(': ')
                  : t(`ban.${kind}Hint`)}
              </span>
            </span>
          </label>
        ))}
        {now.banUid && isOwn && (
          <p className="failure" role="alert">
            {t('ban.ownIdentity')}
          </p>
        )}
        {now.banIp && names.length > 0 && (
          <p className="failure" role="alert">
            {t('ban.ownAddress', { names: namesText(names) })}
          </p>
        )}
        {now.banHwid && twins.length > 0 && (
          <p className="failure" role="alert">
            {t('ban.ownMachine', { names: namesText(twins) })}
          </p>
        )}
      </fieldset>
      <DurationField
        canBeForever
        seconds={now.durationSeconds}
        onChange={(durationSeconds) => wish.change({ durationSeconds })}
      />
      <Field label={t('ban.reason')}>
        <input
          type="text"
          autoFocus
          value={now.reason}
          maxLength={80}
          onChange={({ target }) => wish.change({ reason: target.value })}
        />
      </Field>
    </div>
  );
}

// Opens the dialog to ban a known person, who may be offline.
export function banKnown(server: Server, uid: string, name: string): void {
  const logins = server.tree.clients().filter(({ meta }) => meta.uid === uid && !meta.isSelf);
  if (logins.length > 0) return askBan(server, logins);
  askBanRule(server, {
    title: t('ban.personTitle', { name }),
    action: t('ban.confirm'),
    bans: [{ uid }],
    save: ([ban = {}]) => addBan(server, ban),
  });
}

// Adds a ban. It only applies to new logins, so the user is asked whether to kick matching people who are
// online.
export async function addBan(server: Server, ban: BanForm): Promise<void> {
  // If the ban already exists, this function still looks for matching people. An earlier request may have
  // created the ban, although its answer was lost.
  const refused = await request('connection:add-ban', { ...onServer(server), ...ban }).catch(
    (error: unknown) => {
      if (errorKind(error) !== 'exists') throw error;
      return error;
    },
  );
  const pattern = ban.name?.trim();
  const test = pattern && request('connection:test-ban-pattern', { ...onServer(server), pattern });
  const { clientIds = [] } = (test && (await test.catch(() => undefined))) || {};
  const isHit = ({ meta: { uid, clid } }: ClientNode) =>
    clientIds.includes(clid) || (uid && uid === ban.uid?.trim());
  const hit = server.tree.clients().filter((each) => isHit(each) && !each.meta.isSelf);
  const text = t(refused ? 'ban.exists' : 'ban.stillThere');
  if (hit.length > 0) askKick(server, hit, 'server', { text, reason: ban.reason });
  else if (refused) throw refused;
}

interface BanRule {
  title: string;
  action: string;
  bans: (BanForm | Ban)[]; // one ban, or several that were created together for one person
  save: (bans: BanForm[]) => Promise<unknown>;
}

// Opens the form for a ban rule. A rule can also match people who have never been on the server.
export function askBanRule(server: Server, { title, action, bans, save }: BanRule): void {
  const [first = {}] = bans;
  const wish = new Store<BanForm>({
    ...first,
    durationSeconds: first.durationSeconds ?? usualDuration(server),
  });
  openDialog({
    title,
    content: <BanRuleFields server={server} wish={wish} hasRule={bans.length === 1} />,
    buttons: [
      { label: t('common.cancel') },
      {
        label: action,
        kind: 'danger',
        run: async () => {
          const { name, uid, ip, hwid, reason, durationSeconds } = wish.get();
          const isOne = bans.length === 1;
          if (isOne && ![name, uid, ip, hwid].some((each) => each?.trim()))
            throw new Error(t('ban.needsOne'));
          try {
            await save(
              isOne
                ? [{ name, uid, ip, hwid, reason, durationSeconds }]
                : bans.map((ban) => ({ ...ban, reason, durationSeconds })),
            );
          } catch (error) {
            throw errorKind(error) === 'exists' ? new Error(t('ban.exists')) : error;
          }
        },
      },
    ],
  });
}

const ruleFields: BanKind[] = ['uid', 'ip', 'hwid', 'name'];

function BanRuleFields({
  server,
  wish,
  hasRule,
}: {
  server: Server;
  wish: Store<BanForm>;
  hasRule: boolean;
}) {
  const now = useStore(wish);
  // For an existing rule, the field for the reason gets the focus. Otherwise a typed letter could change whom
  // the rule matches.
  const [start] = useState(() =>
    ruleFields.some((kind) => now[kind]) || !hasRule ? 'reason' : ruleFields[0],
  );
  const [own, setOwn] = useState('');
  useEffect(() => quietly(ownAddress(server).then(setOwn)), [server]);
  const text = (kind: BanKind | 'reason') => (
    <input
      type="text"
      autoFocus={kind === start}
      value={now[kind] ?? ''}
      spellCheck={kind === 'reason'}
      onChange={({ target }) => wish.change({ [kind]: target.value })}
    />
  );
  return (
    <div className="dialog-columns">
      {hasRule &&
        ruleFields.map((kind) => (
          <Field key={kind} label={t(kind === 'name' ? 'ban.pattern' : `ban.${kind}`)}>
            {text(kind)}
          </Field>
        ))}
      {hasRule && <PatternHint server={server} pattern={(now.name ?? '').trim()} />}
      {now.uid && now.uid.trim() === server.tree.self.get()?.meta.uid && (
        <p className="failure wide" role="alert">
          {t('ban.ownIdentity')}
        </p>
      )}
      {own && now.ip?.trim() === own && (
        <p className="failure wide" role="alert">
          {t('ban.ownAddress', { names: own })}
        </p>
      )}
      <DurationField
        canBeForever
        seconds={now.durationSeconds ?? 0}
        onChange={(durationSeconds) => wish.change({ durationSeconds })}
      />
      <Field label={t('ban.reason')}>{text('reason')}</Field>
    </div>
  );
}

// Shows who matches a pattern, because these may be more people than the user expects.
function PatternHint({ server, pattern }: { server: Server; pattern: string }) {
  const [hint, setHint] = useState('');
  useEffect(() => {
    if (!pattern) return;
    let isOver = false;
    const show = (text: string) => isOver || setHint(text);
    const timer = setTimeout(() => {
      void request('connection:test-ban-pattern', { ...onServer(server), pattern }).then(
        (test) => show(hintOf(server, test)),
        () => show(''),
      );
    }, 150);
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [server, pattern]);
  return <p className="hint wide">{(pattern && hint) || t('ban.patternHint')}</p>;
}

function hintOf(server: Server, { verdict, clientIds = [] }: PatternTest): string {
  if (verdict === 'invalid') return t('ban.patternInvalid');
  if (verdict === 'endless') return t('ban.patternEndless');
  const hit = clientIds.flatMap((id) => server.tree.client(`u-${id}`) ?? []);
  return hit.length === 0
    ? t('ban.patternHitsNobody')
    : t(hit.some(({ meta }) => meta.isSelf) ? 'ban.patternHitsYou' : 'ban.patternHits', {
        names: namesText(hit.map(({ meta }) => meta.nickname)),
      });
}
