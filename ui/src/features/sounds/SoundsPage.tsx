import './sounds.css';
import { FilePlus2, FolderOpen, Import, Trash2, Volume2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import { errorKind, onEvent, quietly, request } from '../../backend/backend';
import { Failure } from '../../components/Failure';
import { Slider, Switch } from '../../components/Setting';
import { useOnFocus } from '../../components/useOnFocus';
import { useWork } from '../../components/useWork';
import { openDialog, run } from '../../stores/dialogs';
import { changeSettings, settings } from '../../stores/settings';
import { useStore } from '../../stores/store';
import { t } from '../../texts';
import { Catalog, downloads } from '../extensions/Catalog';
import type { SoundPack } from './channels';
import { packFile, playSound, soundFile, spokenPacks } from './play';

const spokenNames = {
  speech: 'sounds.speech',
  speech_female: 'sounds.speechFemale',
  speech_male: 'sounds.speechMale',
} as const;

const nobody = 'Imported'; // the backend uses this author if a sound pack names none

// The event whose sound is played as an example of a sound pack. '' = the pack is empty.
const exampleOf = (pack?: SoundPack): string =>
  soundFile(pack, 'sound.test') ? 'sound.test' : (Object.keys(pack?.files ?? {})[0] ?? '');

export default function SoundsPage() {
  const { eventSounds, eventVolume } = useStore(settings);
  const [active, setActive] = useState('');
  const [installed, setInstalled] = useState<SoundPack[]>();
  const { error, work } = useWork();

  const read = () => quietly(request('soundpack:list-imported').then((packs) => setInstalled(packs ?? [])));
  useOnFocus(read); // the user may have put files into the folder
  useEffect(() => {
    quietly(request('soundpack:get-active').then(({ id }) => setActive(id)));
    return onEvent('soundpack:on-active-changed', ({ id }) => {
      setActive(id);
      read();
    });
  }, []);

  const underWay = useStore(downloads);
  useEffect(read, [underWay]);

  async function choose(id: string): Promise<void> {
    await request('soundpack:set-active', { id });
  }
  async function importPack(): Promise<void> {
    try {
      await choose((await request('soundpack:import')).id);
    } catch (error) {
      if (errorKind(error) !== 'import-cancelled') throw error;
    }
  }
  async function create(name: string): Promise<void> {
    await request('soundpack:create-folder', name);
    read();
  }

  const askName = () =>
    openDialog({
      title: t('sounds.createTitle'),
      text: t('sounds.createHint'),
      input: { label: t('sounds.name'), initial: t('sounds.newName'), required: true, maxLength: 60 },
      buttons: [{ label: t('common.cancel') }, { label: t('sounds.createDo'), kind: 'primary', run: create }],
    });
  const askDelete = ({ id, name }: SoundPack) =>
    openDialog({
      title: t('sounds.delete'),
      text: t('sounds.deleteAsk', { name }),
      buttons: [
        { label: t('common.cancel') },
        {
          label: t('sounds.delete'),
          kind: 'danger',
          run: () => request('soundpack:delete-imported', { id }),
        },
      ],
    });

  const packs = [
    ...spokenPacks.map((id) => ({ id, name: t(spokenNames[id]), pack: undefined })),
    ...(installed ?? []).map((pack) => ({ id: pack.id, name: pack.name, pack })),
  ];
  // If the active pack was deleted, the first built-in pack is used.
  const heard = !installed || packs.some(({ id }) => id === active) ? active : spokenPacks[0];
  return (
    <>
      <section className="kq-card">
        <Switch
          title={t('sounds.on')}
          hint={t('sounds.onHint')}
          isOn={eventSounds}
          onChange={(on) => changeSettings({ eventSounds: on })}
        />
        <Slider
          title={t('sounds.volume')}
          value={eventVolume}
          max={100}
          onChange={(value) => changeSettings({ eventVolume: value })}
        />
      </section>
      <section className="kq-card" aria-labelledby="packs-title">
        <h3 id="packs-title">{t('sounds.packs')}</h3>
        <div role="radiogroup" aria-labelledby="packs-title">
          {packs.map(({ id, name, pack }) => (
            <div key={id} className="sound-pack">
              <label>
                <input type="radio" name="pack" checked={id === heard} onChange={() => run(choose(id))} />
                {pack?.imageFile && <img src={packFile(id, pack.imageFile)} alt="" />}
                <span>
                  <bdi>{name}</bdi>
                  {pack?.author && pack.author !== nobody && (
                    <span className="hint">
                      <bdi>{pack.author}</bdi>
                    </span>
                  )}
                </span>
              </label>
              <button
                className="icon-btn"
                aria-label={t('sounds.try', { name })}
                title={t('sounds.try', { name })}
                disabled={!exampleOf(pack)}
                onClick={() => run(playSound(id, pack, exampleOf(pack)))}
              >
                <Volume2 size={16} aria-hidden />
              </button>
              {pack && (
                <button
                  className="icon-btn"
                  aria-label={t('sounds.deleteOne', { name })}
                  title={t('sounds.deleteOne', { name })}
                  onClick={() => askDelete(pack)}
                >
                  <Trash2 size={16} aria-hidden />
                </button>
              )}
            </div>
          ))}
        </div>
        <div className="button-row start">
          <button className="kq-btn" onClick={() => work(importPack)}>
            <Import size={15} aria-hidden />
            {t('sounds.import')}
          </button>
          <button className="kq-btn" onClick={askName}>
            <FilePlus2 size={15} aria-hidden />
            {t('sounds.create')}
          </button>
          <button className="kq-btn" onClick={() => run(request('soundpack:open-folder'))}>
            <FolderOpen size={15} aria-hidden />
            {t('sounds.openFolder')}
          </button>
        </div>
        <Failure text={error} />
      </section>
      <Catalog type="soundpack" installed={installed ?? []} />
    </>
  );
}
