/*
 * Sends SCSI commands to a device file through the kernel's SG_IO request. Open gets a file
 * descriptor and gives it to a SystemDrive, which owns it and closes it in the end. Execute blocks
 * until the command is over and turns every kind of failure into false.
 */
#include "vtbackend/IO/CD/ScsiDrive.h"

#include "vtbackend/layers/vidavad/FileSupport.h"

#include <fcntl.h>
#include <scsi/sg.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <string>

namespace vtb {

namespace {

class SystemDrive : public ScsiDrive {
public:
    explicit SystemDrive(int inFile) : mFile(inFile) {}
    ~SystemDrive() override { ::close(mFile); }
    // A copy would close the same descriptor a second time.
    SystemDrive(const SystemDrive&) = delete;

    bool Execute(const std::vector<std::uint8_t>& inCommand, void* outData, std::uint32_t inLength,
                 std::uint32_t inTimeLimit) override {
        // The request takes a pointer to bytes that aren't const, hence the copy.
        std::vector<std::uint8_t> command = inCommand;
        std::uint8_t sense[32];
        sg_io_hdr request{};
        request.interface_id = 'S';
        request.dxfer_direction = inLength ? SG_DXFER_FROM_DEV : SG_DXFER_NONE;
        request.cmd_len = static_cast<unsigned char>(command.size());
        request.cmdp = command.data();
        request.dxferp = outData;
        request.dxfer_len = inLength;
        request.sbp = sense;
        request.mx_sb_len = sizeof sense;
        request.timeout = inTimeLimit;
        // ioctl gives 0 as soon as the command was carried out, even if the drive refused it. That
        // shows only in the info bits.
        return ::ioctl(mFile, SG_IO, &request) == 0 && (request.info & SG_INFO_OK_MASK) == SG_INFO_OK;
    }

private:
    const int mFile;
};

}  // namespace

std::unique_ptr<ScsiDrive> ScsiDrive::Open(const vidavad::UTF16String& inDeviceFile) {
    const std::string path = vidavad::filesupport::ToNativePath(inDeviceFile);
    // The system lets only those who may write lock the disc and choose the speed. Without O_NONBLOCK an empty drive
    // does not open.
    int file = ::open(path.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
    if (file < 0) file = ::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    return file < 0 ? nullptr : std::make_unique<SystemDrive>(file);
}

}  // namespace vtb
