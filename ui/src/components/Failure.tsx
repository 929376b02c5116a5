import type { Notice } from '../stores/dialogs';

// Shows the text of an error, and optionally a button that helps to solve the problem. Screen readers read
// out the text as soon as it appears.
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
