import type { Notice } from '../stores/dialogs';

// The text of an error, with a button for what helps. Screen readers read it as soon as it appears.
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
