import '../../../front-end/chat';
import '../../../front-end/dialogs';
