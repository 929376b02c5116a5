import { WindowFrame } from '../../components/WindowFrame';
import { parseRoute } from '../route';
import { t } from '../../texts';

export default function UnknownWindow() {
  return (
    <WindowFrame title={t('window.unknownTitle')}>
      <p>{t('window.unknownText', { name: parseRoute(location.hash).name })}</p>
    </WindowFrame>
  );
}
