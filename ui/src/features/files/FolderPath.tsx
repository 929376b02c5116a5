import { t } from '../../texts';

interface FolderPathProps {
  root: string; // the name of the top folder
  folder: string;
  open: (path: string) => void;
}

// Shows the current folder, with buttons for the folders above it.
export function FolderPath({ root, folder, open }: FolderPathProps) {
  const steps = folder.split('/').filter(Boolean);
  return (
    <nav className="file-browser-path" aria-label={t('files.where')}>
      {['', ...steps].map((step, i) => {
        const path = `/${steps.slice(0, i).join('/')}`;
        return (
          <span key={path}>
            {i > 0 && <span aria-hidden>/</span>}
            <button
              className="link-btn"
              disabled={path === folder}
              aria-current={path === folder ? 'page' : undefined}
              onClick={() => open(path)}
            >
              <bdi>{step || root}</bdi>
            </button>
          </span>
        );
      })}
    </nav>
  );
}
