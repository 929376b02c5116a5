import './markupEditor.css';
import {
  AlignCenter,
  ALargeSmall,
  Bold,
  Image as Picture,
  Italic,
  Link,
  Minus,
  Palette,
  Strikethrough,
  Underline,
} from 'lucide-react';
import { useRef } from 'react';
import { t } from '../../texts';
import { useLongest } from '../Fields';
import { Markup } from './Markup';

const tools = [
  { icon: Bold, name: 'markup.bold', before: '[b]', after: '[/b]' },
  { icon: Italic, name: 'markup.italic', before: '[i]', after: '[/i]' },
  { icon: Underline, name: 'markup.underline', before: '[u]', after: '[/u]' },
  { icon: Strikethrough, name: 'markup.strike', before: '[s]', after: '[/s]' },
  { icon: Palette, name: 'markup.color', before: '[color=orange]', after: '[/color]' },
  { icon: AlignCenter, name: 'markup.center', before: '[center]', after: '[/center]' },
  { icon: ALargeSmall, name: 'markup.size', before: '[size=18]', after: '[/size]' },
  { icon: Link, name: 'markup.link', before: '[url=https://]', after: '[/url]' },
  { icon: Picture, name: 'markup.picture', before: '[img]https://', after: '[/img]' },
  { icon: Minus, name: 'markup.rule', before: '[hr]\n', after: '' },
] as const;

const longest = 8192;

interface MarkupEditorProps {
  label: string;
  text: string | null; // null = it could not be loaded, and must not be overwritten
  connectionId?: string;
  autoFocus?: boolean;
  onChange: (text: string) => void;
}

// An editor for formatted text, with a preview beside it.
export function MarkupEditor({ label, text, connectionId, autoFocus, onChange }: MarkupEditorProps) {
  const box = useRef<HTMLTextAreaElement>(null);
  useLongest(box, text ?? '', longest);
  if (text === null) return <p className="hint wide">{t('markup.unread')}</p>;

  function insert(before: string, after: string): void {
    const { selectionStart: start, selectionEnd: end, value } = box.current!;
    box.current!.focus();
    // `execCommand` is the only way to insert text that the user can undo.
    document.execCommand('insertText', false, before + value.slice(start, end) + after);
    box.current!.setSelectionRange(start + before.length, end + before.length);
  }

  return (
    <div className="markup-editor wide">
      <div>
        <div className="markup-tools" role="group" aria-label={t('markup.tools')}>
          {tools.map(({ icon: Icon, name, before, after }) => (
            <button
              key={name}
              type="button"
              className="icon-btn"
              title={t(name)}
              aria-label={t(name)}
              onClick={() => insert(before, after)}
            >
              <Icon size={15} />
            </button>
          ))}
        </div>
        <textarea
          ref={box}
          dir="auto"
          value={text}
          autoFocus={autoFocus}
          aria-label={label}
          onChange={(event) => onChange(event.target.value)}
        />
      </div>
      <div>
        <div className="markup-tools hint">{t('markup.preview')}</div>
        <div
          className="markup-preview markup"
          dir="auto"
          tabIndex={0}
          role="region"
          aria-label={t('markup.preview')}
        >
          <Markup text={text.slice(0, longest)} description={{ connectionId }} />
        </div>
      </div>
    </div>
  );
}
