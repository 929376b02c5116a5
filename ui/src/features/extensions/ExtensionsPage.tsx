import { Themes } from './Themes';

export default function ExtensionsPage() {
  return <Themes />;
}
