import { Catalog } from './Catalog';
import { Themes } from './Themes';

export default function ExtensionsPage() {
  return (
    <>
      <Themes />
      <Catalog />
    </>
  );
}
