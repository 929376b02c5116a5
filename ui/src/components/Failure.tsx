import type { Notice } from '../stores/dialogs';

// Why something did not work, and what helps; read aloud as soon as it appears.
export function Failure({ text, action }: { text: string; action?: Notice['action'] }) {
  return text ? (
    <p className="failure" role="alert">
      {text}{' '}
      {action && (
        <button type="button" className="link-btn" onClick={action.run}>
          {action.label}
        </button>
      )}
    </p>
  ) : null;
}
