import { rendererEntry } from '../app/frame/page';

void rendererEntry();
