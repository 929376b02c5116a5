import { Download, Inbox, Package } from 'lucide-react';
import { useEffect, useState } from 'react';
import { installPlugin } from '../../actions/installPlugin';
import { errorText, onEvent, quietly, request } from '../../backend/backend';
import { type CatalogItem, programAddress } from '../../backend/catalog';
import { EmptyState } from '../../components/EmptyState';
import { Failure } from '../../components/Failure';
import { run } from '../../stores/dialogs';
import { useService } from '../../stores/services';
import { Store, useStore } from '../../stores/store';
import { formatNumber, t } from '../../texts';

const oneDigit = { minimumFractionDigits: 1, maximumFractionDigits: 1 };

// The ids of the catalog items that are being downloaded. A download continues while the user looks at
// another page.
export const downloads = new Store<string[]>([]);

interface Props {
  type: CatalogItem['type'];
  installed: { catalogId?: string }[];
}

// Themes, sound packs or plugins by other people, to download. Without a catalog service users can still
// import files.
export function Catalog({ type, installed }: Props) {
  const [items, setItems] = useState<CatalogItem[] | null>(null);
  const [failure, setFailure] = useState('');
  const hasCatalog = useService('catalog');
  const [tries, setTries] = useState(1);

  useEffect(() => {
    if (!hasCatalog) return;
    setFailure('');
    request('soundpack:list-available', { type }).then(
      (found) => setItems(found.filter((item) => item.type === type)),
      (error: unknown) => setFailure(errorText(error)),
    );
  }, [type, tries, hasCatalog]);
  if (!hasCatalog) return null;

  return (
    <section className="kq-card" aria-labelledby="catalog-title">
      <h3 id="catalog-title">{t('catalog.title')}</h3>
      {failure && (
        <div className="setting">
          <Failure text={failure} />
          <button className="kq-btn" onClick={() => setTries(tries + 1)}>
            {t('common.tryAgain')}
          </button>
        </div>
      )}
      {!items && !failure && <p className="hint">{t('catalog.loading')}</p>}
      {items?.length === 0 && <EmptyState Icon={Inbox}>{t('catalog.empty')}</EmptyState>}
      {items?.map((item) => (
        <Offer
          key={item.catalogId}
          item={item}
          isInstalled={installed.some(({ catalogId }) => catalogId === item.catalogId)}
        />
      ))}
    </section>
  );
}

interface OfferProps {
  item: CatalogItem;
  isInstalled: boolean;
}

function Offer({ item, isInstalled }: OfferProps) {
  const { type, catalogId, downloadUrl, name, sizeBytes, imageUrl } = item;
  const isLoading = useStore(downloads).includes(catalogId);
  const [hasPicture, setHasPicture] = useState(true);
  // Only plugins have an update button, and not themes or sound packs. Plugins are improved over time, and an
  // update keeps the data that they have stored.
  const [hasUpdate, setHasUpdate] = useState(false);
  useEffect(() => {
    if (type === 'plugin' && isInstalled && !isLoading)
      quietly(request('plugins:has-update', { catalogId, downloadUrl }).then(setHasUpdate));
  }, [type, catalogId, downloadUrl, isInstalled, isLoading]);
  const label = !isInstalled ? 'catalog.install' : hasUpdate ? 'catalog.update' : 'catalog.installed';

  function install(): void {
    setHasUpdate(false);
    downloads.set([...downloads.get(), catalogId]);
    run(download(item).finally(() => downloads.set(downloads.get().filter((each) => each !== catalogId))));
  }
  return (
    <div className="setting catalog-item">
      {imageUrl && hasPicture ? (
        <img src={programAddress(imageUrl)} alt="" loading="lazy" onError={() => setHasPicture(false)} />
      ) : (
        <Package size={28} aria-hidden />
      )}
      <div>
        <div>
          <bdi>{name}</bdi>
        </div>
        {sizeBytes > 0 && (
          <div className="hint">
            {t('catalog.size', { size: formatNumber(Math.max(0.1, sizeBytes / 1e6), oneDigit) })}
          </div>
        )}
      </div>
      {isLoading ? (
        <Progress catalogId={catalogId} name={name} />
      ) : (
        <button
          className="kq-btn"
          aria-label={`${t(label)}: ${name}`}
          disabled={label === 'catalog.installed'}
          onClick={install}
        >
          <Download size={15} aria-hidden />
          {t(label)}
        </button>
      )}
    </div>
  );
}

// If the length of a download is unknown, the bar only shows that it is running.
function Progress({ catalogId, name }: { catalogId: string; name: string }) {
  const [progress, setProgress] = useState(0);
  useEffect(
    () =>
      onEvent('soundpack:on-download-progress', (event) => {
        if (event.catalogId === catalogId) setProgress(event.progress);
      }),
    [catalogId],
  );
  // When the user clicks the download button, this progress bar replaces the button. It can be focused, so
  // that it can take over the keyboard focus from the button.
  return <progress tabIndex={0} aria-label={name} value={progress || undefined} />;
}

// Downloads an item. If it replaces the active sound pack, that pack is activated again, because only this
// tells the pages about the new files.
async function download({ type, catalogId, downloadUrl, name, imageUrl }: CatalogItem): Promise<void> {
  if (type === 'plugin') {
    await installPlugin({ catalogId, downloadUrl });
    return;
  }
  if (type === 'theme') {
    await request('theme:download', { catalogId, downloadUrl, name });
    return;
  }
  const pack = await request('soundpack:download', { catalogId, downloadUrl, name, imageUrl });
  const active = await request('soundpack:get-active');
  if (active.id === pack.id) await request('soundpack:set-active', { id: pack.id });
}
